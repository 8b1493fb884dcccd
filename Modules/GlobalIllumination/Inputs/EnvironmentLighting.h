#pragma once

#include "Runtime/Core/Hash128.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"

// What lights a scene from all around, as global illumination takes it: the six faces of a cube, each of `resolution`
// rows with as many texels of four floats. The render settings say what it is: the sky, or colours. Main thread only.

/// Waits for the device when there is a sky. False when that can't be drawn.
bool ComputeEnvironmentCubemap(uint32_t resolution, float* texels);

/// A sky on its way back from the device:
///
///     if (readback.IsIdle())
///         readback.Start(ComputeEnvironmentLightingHash(), 8);
///     ...                                                        // frames later
///     if (readback.Poll() == EnvironmentReadback::kReady)
///         readback.Finish(texels);
class EnvironmentReadback
{
public:
    enum Status
    {
        kIdle,
        kReady,
        kPending,
        kFailed ///< and idle from now on
    };

    /// Draws the sky. False, and still idle, when there is none, or when the device refuses.
    bool Start(const Hash128& environment, uint32_t resolution);
    /// Doesn't wait.
    Status Poll();
    /// Writes what has come back. Idle afterwards.
    void Finish(float* texels);
    /// Waits for what is under way.
    void Reset();

    bool IsIdle() const { return m_Resolution == 0; }
    /// The environment for which it was started; zero when idle.
    const Hash128& GetEnvironment() const { return m_Environment; }

private:
    AsyncGPUReadbackData m_Data;
    GraphicsFormat m_Format = kFormatNone;
    Hash128 m_Environment;
    uint32_t m_Resolution = 0;
    bool m_IsGamma = false;
};
