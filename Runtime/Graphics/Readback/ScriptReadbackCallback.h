#pragma once

#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

/// Tells a script's delegate, which stays alive until then.
class ScriptReadbackCallback final : public AsyncGPUReadbackCallback
{
public:
    explicit ScriptReadbackCallback(ScriptingObjectPtr callback) { m_Callback.AcquireStrong(callback); }
    ~ScriptReadbackCallback() override { m_Callback.Release(); }

    void Invoke(const AsyncGPUReadbackRequest& request) override;

private:
    ScriptingGCHandle m_Callback;
};
