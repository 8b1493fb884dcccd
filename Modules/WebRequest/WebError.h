#pragma once

#include <cstdint>

/// The results of a web request. Scripts know the numbers.
enum WebError : uint32_t
{
    kWebErrorNone = 0,
    kWebErrorNothingToTransfer = 1, ///< no failure: the download handler has everything already
    kWebErrorUnknown = 2,           ///< this one and all below are failures
    kWebErrorBackendInitialization = 3,
    kWebErrorMalformedURL = 5,
    kWebErrorHTTP = 10, ///< the server has answered with a status of 400 or above
    kWebErrorWriteData = 11,
    kWebErrorReadData = 12,
    kWebErrorOutOfMemory = 13,
    kWebErrorAborted = 17,
    kWebErrorRedirectLimitExceeded = 18,
    kWebErrorNoData = 19,
    kWebErrorRedirectLimitInvalid = 29,
    kWebErrorInvalidRedirect = 30,
    kWebErrorCannotModify = 31,
    kWebErrorInvalidHeaderName = 32,
    kWebErrorInvalidHeaderValue = 33,
    kWebErrorSystemHeader = 34,
    kWebErrorAlreadySent = 35,
    kWebErrorInvalidMethod = 36,
    kWebErrorDataProcessing = 39, ///< the download handler tells more
    kWebErrorInsecureConnection = 40
};

constexpr bool IsFailure(WebError error)
{
    return error >= kWebErrorUnknown;
}

/// Returns null if it is no failure.
const char* GetWebErrorString(WebError error);

/// Returns the text of a status, such as "Not Found" for 404.
const char* GetHTTPStatusString(int64_t status);
