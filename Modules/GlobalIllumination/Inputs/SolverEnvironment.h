#pragma once

#include "Modules/GlobalIllumination/Inputs/EnvironmentLighting.h"
#include "Runtime/Core/DynamicArray.h"

#include <atomic>

class HLRTManager;

/// Keeps the solver's environment in step with the scene: the light that reaches its systems and probes from afar. A
/// sky comes back from the device some frames later, if the device can do that. Main thread only.
class SolverEnvironment
{
public:
    static constexpr int32_t kResolution = 8;
    static constexpr Hash128 kName = {{0, kResolution}}; ///< by which systems ask for it

    SolverEnvironment() = default;
    SolverEnvironment(const SolverEnvironment&) = delete;
    ~SolverEnvironment();

    /// Makes the next update compute the environment again. Any thread may call this.
    void Invalidate() { m_IsInvalid = true; }
    void UpdateEnvironmentLighting(HLRTManager& manager);
    /// Returns false while a sky is on its way back, or is still to be drawn.
    bool IsUpToDate() const { return !m_IsInvalid && m_Readbacks[m_Oldest].IsIdle(); }

    /// Replaces what shines from afar in the scene, until that changes. Without texels, the scene's own comes back. See
    /// GlobalIlluminationInterface::SetEnvironmentData. The manager may be null.
    bool SetTexels(const dynamic_array<float>& texels, HLRTManager* manager);

    /// Call it before the next manager, which knows no environment.
    void ForgetManager() { m_Current.Reset(); }

private:
    static constexpr size_t kFloatCount = size_t(kResolution) * kResolution * 6 * 4;
    static constexpr uint32_t kReadbackCount = 3;

    void UpdateNow(const Hash128& wanted, HLRTManager& manager);
    void UpdateLater(const Hash128& wanted, HLRTManager& manager);
    void ResetReadbacks();

    Hash128 m_Current; // what the solver has; zero for none
    std::atomic<bool> m_IsInvalid = false;
    EnvironmentReadback m_Readbacks[kReadbackCount]; // started one after the other
    uint32_t m_Oldest = 0;
};
