#pragma once

#include "Runtime/Core/Hash128.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"

// What lights a scene from all around, as global illumination takes it: the six faces of a cube, each of `resolution`
// rows with as many texels of four floats. The render settings say what it is: the sky, or colours. Main thread only.

/// Computes the cube. If there is a sky, it waits for the device. Returns false if the sky can't be drawn.
bool ComputeEnvironmentCubemap(uint32_t resolution, float* texels);

/// The hash of an environment that has changed without another hash, such as a sky with other pixels in its texture.
constexpr Hash128 kUnknownEnvironment = {{~0ULL, ~0ULL}};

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
        kFailed ///< the readback is idle from now on
    };

    /// Draws the sky. Returns false, and stays idle, if there is no sky, or if the device refuses.
    bool Start(const Hash128& environment, uint32_t resolution);
    /// Looks how far the readback is, without waiting for it.
    Status Poll();
    /// Writes the texels that have come back. The readback is idle afterwards.
    void Finish(float* texels);
    /// Waits for what the device is doing, and makes the readback idle.
    void Reset();

    /// Tells that the sky has changed since the start: what comes back is no longer the environment of that hash.
    void MarkOutdated() { m_Environment = IsIdle() ? Hash128() : kUnknownEnvironment; }

    bool IsIdle() const { return m_Resolution == 0; }
    /// Returns the hash of the environment for which it was started. It is zero while the readback is idle.
    const Hash128& GetEnvironment() const { return m_Environment; }

private:
    AsyncGPUReadbackData m_Data;
    GraphicsFormat m_Format = kFormatNone;
    Hash128 m_Environment;
    uint32_t m_Resolution = 0;
    bool m_IsGamma = false;
};
