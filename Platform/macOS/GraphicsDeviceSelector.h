#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// Which of several graphics cards the user wants the game to run on. Only Metal can choose: with anything else there
/// are no names, and a choice changes nothing.
///
///     GetGraphicsDeviceSelector().SelectDevice(1, "AMD Radeon Pro 5500M");
///
/// Main thread only.
class GraphicsDeviceSelector
{
public:
    static constexpr int32_t kNoChoice = -1;

    /// By its place among the names. If another card has moved there, by its name alone; no choice when it is gone.
    void SelectDevice(int32_t index, core::string_ref name);
    int32_t GetSelectedDeviceIndex() const { return m_SelectedIndex; }

    dynamic_array<core::string> GetDeviceNames() const;

    /// Also before there is a graphics device: whether it will.
    bool UsesMetal() const;

private:
    int32_t m_SelectedIndex = kNoChoice;
};

GraphicsDeviceSelector& GetGraphicsDeviceSelector();
