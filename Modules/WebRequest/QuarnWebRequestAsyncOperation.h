/*
 * Lets scripts wait for a web request: completion and progress are read from the request itself,
 * which is held until the completion event has run. From then on the operation counts as done,
 * with progress 1.
 */
#pragma once

#include "Modules/WebRequest/QuarnWebRequest.h"
#include "Runtime/Player/AsyncOperation.h"

/// A web request that scripts wait for.
class QuarnWebRequestAsyncOperation final : public AsyncOperation
{
public:
    explicit QuarnWebRequestAsyncOperation(QuarnWebRequest& request)
        : AsyncOperation(kMemWebRequest), m_Request(&request)
    {
    }

    bool IsDone() const override { return !m_Request || m_Request->IsDone(); }
    float GetProgress() const override { return IsDone() ? 1 : m_Request->GetProgress(); }

    void InvokeCompletionEvent() override
    {
        // The base goes first, while the request is still held.
        AsyncOperation::InvokeCompletionEvent();
        m_Request = {};
    }

private:
    SharedObjectRef<QuarnWebRequest> m_Request;
};
