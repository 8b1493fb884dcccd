#include "Runtime/Player/AdvertisingIdentifierRequest.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Mono/ScriptingInvocation.h"

static LazyStaticObject<AdvertisingIdentifierRequest> s_Request(kMemManager, "Managers",
                                                                "AdvertisingIdentifierRequest");

AdvertisingIdentifierRequest& AdvertisingIdentifierRequest::Get()
{
    return s_Request.Get();
}

bool AdvertisingIdentifierRequest::Request(ScriptingObjectPtr callback, double now)
{
    constexpr double kFreshSeconds = 120;
    m_Callbacks.emplace_back().AcquireStrong(callback);
    m_HasResult = m_HasResult && now - m_ResultTime <= kFreshSeconds;
    if (m_HasResult)
        AnswerAll();
    return m_HasResult;
}

void AdvertisingIdentifierRequest::SetResult(const Result& result, double now)
{
    m_Result = result;
    m_ResultTime = now;
    m_HasResult = true;
    AnswerAll();
}

void AdvertisingIdentifierRequest::AnswerAll()
{
    const Result result = m_Result;
    dynamic_array<ScriptingGCHandle> callbacks;
    callbacks.swap(m_Callbacks); // they may ask again
    for (ScriptingGCHandle& callback : callbacks)
    {
        ScriptingInvocation invocation(callback.Resolve(), "Invoke");
        invocation.AddString(result.identifier);
        invocation.AddBoolean(result.isTrackingEnabled);
        invocation.AddString(result.error);
        invocation.Invoke();
        callback.Release();
    }
}
