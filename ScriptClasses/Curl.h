#pragma once

#include "ScriptClasses/QuarnEngine.h"

namespace Quarn::Curl
{
using Scripting::CallEngine;

/// An http client for scripts, which they feed and empty piece by piece. Scripts must close the handles that they have
/// made: nobody else does.
#define CALL "Quarn.Curl.QuarnCurl::"
struct QuarnCurl
{
    using MultiHandle = void*;
    using EasyHandle = void*;
    using HeaderList = void*;
    enum Status : uint32_t
    {
        kCreated,
        kQueued,
        kSendingBody,
        kReceivingHeaders,
        kReceivingBody,
        kDone,
        kFailed
    };
    enum Flags : uint32_t
    {
        kSendsBody = 1,
        kCollectsHeaders = 2,
        kCollectsBody = 4,
        kFollowsRedirects = 8
    };

    static MultiHandle CreateMultiHandle() { return CallEngine<CALL "CreateMultiHandle", void*>(); }
    static void DestroyMultiHandle(MultiHandle multi) { CallEngine<CALL "DestroyMultiHandle">(multi); }
    static EasyHandle CreateEasyHandle(const char* method, const char* url, uint32_t* methodOption)
    {
        return CallEngine<CALL "CreateEasyHandle", void*>(ToBytes(method), ToBytes(url), methodOption);
    }
    static void SetupEasyHandle(EasyHandle request, uint32_t methodOption, HeaderList headers, uint64_t bodyLength,
                                uint32_t flags)
    {
        CallEngine<CALL "SetupEasyHandle">(request, methodOption, headers, bodyLength, flags);
    }
    static void DestroyEasyHandle(EasyHandle request) { CallEngine<CALL "DestroyEasyHandle">(request); }
    static void QueueRequest(MultiHandle multi, EasyHandle request) { CallEngine<CALL "QueueRequest">(multi, request); }
    static void AbortRequest(EasyHandle request) { CallEngine<CALL "AbortRequest">(request); }

    static HeaderList AppendHeader(HeaderList headers, const char* line)
    {
        return CallEngine<CALL "AppendHeader", void*>(headers, ToBytes(line));
    }
    static void FreeHeaderList(HeaderList headers) { CallEngine<CALL "FreeHeaderList">(headers); }

    static Status GetRequestStatus(EasyHandle request) { return CallEngine<CALL "GetRequestStatus", Status>(request); }
    static int32_t GetRequestErrorCode(EasyHandle request)
    {
        return CallEngine<CALL "GetRequestErrorCode", int32_t>(request);
    }
    static int32_t GetRequestStatusCode(EasyHandle request)
    {
        return CallEngine<CALL "GetRequestStatusCode", int32_t>(request);
    }
    /// Gets how much has come, and the expected size, which is also returned. It is 0 if the server doesn't tell.
    static uint64_t GetDownloadSize(EasyHandle request, uint64_t* downloaded, uint64_t* expected)
    {
        return CallEngine<CALL "GetDownloadSize", uint64_t>(request, downloaded, expected);
    }
    static const char* GetResponseHeader(EasyHandle request, uint32_t index, uint32_t* length)
    {
        return CallEngine<CALL "GetResponseHeader", const char*>(request, index, length);
    }

    /// Returns the oldest piece that has come, or null. The caller has to free it, as a block of a native array.
    static uint8_t* GetMoreBody(EasyHandle request, uint32_t* length)
    {
        return CallEngine<CALL "GetMoreBody", uint8_t*>(request, length);
    }
    /// With mode 0 the data are copied, with 1 handed over, and with 2 lent. A length of 0 ends the body.
    static void SendMoreBody(EasyHandle request, const void* data, uint32_t length, uint32_t mode)
    {
        CallEngine<CALL "SendMoreBody">(request, data, length, mode);
    }

private:
    static const uint8_t* ToBytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }
};
#undef CALL

} // namespace Quarn::Curl
