#pragma once

#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

/// Brings reflection probes up to date, once a frame. Games may have one of their own:
///
///     RuntimeReflectionSystem::Set(New<LazyReflections>());
struct RuntimeReflectionSystem : System::Object
{
    /// Updates the probes. Returns whether there was anything to do.
    virtual bool TickRealtimeProbes() = 0;

    static RuntimeReflectionSystem* Get();
    static void Set(RuntimeReflectionSystem* system); ///< with null, probes stay as they are
};

} // namespace QuarnEngine
