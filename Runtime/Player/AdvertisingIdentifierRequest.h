#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

/// Asks for the identifier by which advertisers know the user, for scripts that want it. They are answered once the
/// system has said it; macOS never does. Main thread only.
class AdvertisingIdentifierRequest
{
public:
    struct Result
    {
        core::string identifier;
        bool isTrackingEnabled = false;
        core::string error;
    };

    static AdvertisingIdentifierRequest& Get();

    /// Calls the delegate at once, and returns true, when there is a result of the last two minutes. Otherwise it waits
    /// for the next one. `now` is the time since the start.
    bool Request(ScriptingObjectPtr callback, double now);
    void SetResult(const Result& result, double now);

private:
    void AnswerAll();

    Result m_Result;
    double m_ResultTime = 0;
    bool m_HasResult = false;
    dynamic_array<ScriptingGCHandle> m_Callbacks;
};
