#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// Lets the user choose one of several graphics cards for the game. Only Metal can choose: with anything else there are
/// no names, and a choice changes nothing.
///
///     GetGraphicsDeviceSelector().SelectDevice(1, "AMD Radeon Pro 5500M");
///
/// Main thread only.
class GraphicsDeviceSelector
{
public:
    static constexpr int32_t kNoChoice = -1;

    /// Chooses the card by its place among the names. If another card has moved there, its name alone counts; there is
    /// no choice when it is gone.
    void SelectDevice(int32_t index, core::string_ref name);
    int32_t GetSelectedDeviceIndex() const { return m_SelectedIndex; }

    dynamic_array<core::string> GetDeviceNames() const;

    /// Whether the game draws with Metal. Before there is a graphics device: whether it will.
    bool UsesMetal() const;

private:
    int32_t m_SelectedIndex = kNoChoice;
};

GraphicsDeviceSelector& GetGraphicsDeviceSelector();
