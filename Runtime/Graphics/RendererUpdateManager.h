#pragma once

#include <cstdint>

class RendererScene;

/// Brings renderers up to date whose game objects have moved. Main thread only.
// Provisional: there are none.
class RendererUpdateManager
{
public:
    void UpdateAll(RendererScene& scene) {}
    /// By it a renderer knows whether the place that it remembers is that of the frame before.
    void AdvanceFrameCount() { ++m_FrameCount; }
    uint32_t GetFrameCount() const { return m_FrameCount; }

private:
    uint32_t m_FrameCount = 0;
};

inline RendererUpdateManager& GetRendererUpdateManager()
{
    static RendererUpdateManager s_Manager;
    return s_Manager;
}
