/*
 * Keeps the first error of a chain of calls and turns it into text. Raising fills the caller's
 * record, which has room for no more than a number or an address. A formatted text therefore goes
 * into one buffer that the threads share, and the record keeps the generation it was stored under.
 * Explaining puts code, extra text and errno together, and uses the shared text just if no newer
 * one has replaced it.
 */
#include "Stavlex/ErrorState.h"

#include "Stavlex/Semaphore.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace
{
// Writes what fits and counts the rest. With a capacity of 8, "Success (0x00000000)" leaves
// "Success" and a terminator in the buffer and a length of 20; later pieces are then measured but
// not written.
struct StavlexTextBuilder
{
    char* buffer;
    uint32_t capacity;
    uint32_t length; // of the whole text, whatever was cut off

    __attribute__((format(printf, 2, 3))) void Append(const char* format, ...)
    {
        // Also keeps capacity - length from wrapping round once the text has outgrown the buffer.
        const bool hasRoom = buffer && length < capacity;
        va_list arguments;
        va_start(arguments, format);
        const int added =
            vsnprintf(hasRoom ? buffer + length : nullptr, hasRoom ? capacity - length : 0, format, arguments);
        va_end(arguments);
        if (added > 0)
            length += added;
    }
};

/// Texts that are known only at run time, such as the system's loader gives them. An error state holds but a number.
struct SharedExtraInfo
{
    Stavlex_CappedSemaphore lock{1, 1};
    uint64_t generation = 0;
    char text[2048];
};

SharedExtraInfo& GetSharedExtraInfo()
{
    static SharedExtraInfo s_Shared;
    return s_Shared;
}

// Overwrites the text before it. If one error gets generation 5 and another then gets 6, the first
// is described as lost, not with the other's words.
uint64_t Stavlex_ExtraInfo_Store(const char* format, va_list arguments)
{
    SharedExtraInfo& shared = GetSharedExtraInfo();
    shared.lock.Acquire();
    const uint64_t generation = ++shared.generation;
    vsnprintf(shared.text, sizeof(shared.text), format, arguments);
    shared.lock.Release();
    return generation;
}

void Stavlex_ExtraInfo_Describe(uint64_t generation, StavlexTextBuilder& text)
{
    SharedExtraInfo& shared = GetSharedExtraInfo();
    shared.lock.Acquire();
    // Compared and copied under one lock, so that no other thread can replace the text in between.
    text.Append("%s", generation == shared.generation ? shared.text : "<lost extra info>");
    shared.lock.Release();
}

const char* GetText(Stavlex_ErrorCode code)
{
    switch (code)
    {
    case Stavlex_ErrorCode::Success:
        return "Success";
    case Stavlex_ErrorCode::OutOfMemory:
        return "Out of memory";
    case Stavlex_ErrorCode::OutOfSystemResources:
        return "Out of system resources";
    case Stavlex_ErrorCode::InvalidAddressRange:
        return "Invalid address range";
    case Stavlex_ErrorCode::InvalidArgument:
        return "Invalid argument";
    case Stavlex_ErrorCode::InvalidBufferSize:
        return "Invalid buffer size";
    case Stavlex_ErrorCode::InvalidState:
        return "Invalid state";
    case Stavlex_ErrorCode::NotSupported:
        return "Not supported";
    case Stavlex_ErrorCode::Timeout:
        return "Time out";
    case Stavlex_ErrorCode::UnsupportedAlignment:
        return "Unsupported alignment";
    case Stavlex_ErrorCode::InvalidPageSize:
        return "Invalid page size";
    case Stavlex_ErrorCode::InvalidPageCount:
        return "Invalid page count";
    case Stavlex_ErrorCode::UnsupportedPageState:
        return "Unsupported page state";
    case Stavlex_ErrorCode::ThreadCannotJoinSelf:
        return "Thread can not join itself";
    case Stavlex_ErrorCode::NetworkInitializationError:
        return "Network initialization error";
    case Stavlex_ErrorCode::AddressInUse:
        return "Address in use";
    case Stavlex_ErrorCode::AddressUnreachable:
        return "Address unreachable";
    case Stavlex_ErrorCode::AddressFamilyNotSupported:
        return "Address family not supported";
    case Stavlex_ErrorCode::Disconnected:
        return "Disconnected";
    case Stavlex_ErrorCode::InvalidPathname:
        return "Invalid pathname";
    case Stavlex_ErrorCode::RequestedAccessIsNotAllowed:
        return "Requested access is not allowed";
    case Stavlex_ErrorCode::IOError:
        return "General IO error";
    case Stavlex_ErrorCode::FailedToOpenDynamicLibrary:
        return "Failed to open the requested dynamic library";
    case Stavlex_ErrorCode::FunctionNotFound:
        return "The requested function was not found";
    case Stavlex_ErrorCode::UnexpectedError:
        return "Unexpected error";
    }
    // Reached by a number outside the enum, which a record filled in elsewhere may hold.
    return "";
}
} // namespace

void Stavlex_ErrorState::Raise(Stavlex_ErrorCode newCode, int errnoValue, const char* staticText)
{
    if (*this)
        return;
    *this = {};
    code = newCode;
    nativeCode = errnoValue;
    nativeCodeType = errnoValue ? kErrno : kNoNativeCode;
    // Just the address is kept, so the text must outlive the state.
    extraInfo = reinterpret_cast<uintptr_t>(staticText);
    extraInfoType = staticText ? kStaticText : kNoExtraInfo;
}

void Stavlex_ErrorState::RaiseInvalidArgument()
{
    Raise(Stavlex_ErrorCode::InvalidArgument, 0, "<argument name stripped>");
}

void Stavlex_ErrorState::RaiseFormatted(Stavlex_ErrorCode newCode, const char* format, ...)
{
    // Raise makes the same check but does not tell its outcome. Without this one, an error that is
    // dropped would still replace the shared text.
    if (*this)
        return;
    Raise(newCode);
    va_list arguments;
    va_start(arguments, format);
    extraInfo = Stavlex_ExtraInfo_Store(format, arguments);
    va_end(arguments);
    // Set after Raise, which has just marked the state as having no extra text.
    extraInfoType = kSharedText;
}

uint32_t Stavlex_ErrorState_Explain(const Stavlex_ErrorState* state, char* buffer, uint32_t bufferLength,
                                    uint32_t verbosity)
{
    // A null buffer is allowed: the pieces are then only measured, so a caller can ask for the
    // size first.
    if (buffer)
        memset(buffer, 0, bufferLength);
    // An empty text: its terminator alone.
    if (!state)
        return 1;

    StavlexTextBuilder text = {buffer, bufferLength, 0};
    const bool isDetailed = verbosity != 0;
    if (isDetailed && *state && state->sourceFile && state->function)
        text.Append("%s(%u):%s: ", state->sourceFile, state->line, state->function);
    text.Append("%s (0x%08x)", GetText(state->code), uint32_t(state->code));

    if (state->extraInfoType == Stavlex_ErrorState::kStaticText)
        text.Append(" %s", reinterpret_cast<const char*>(state->extraInfo));
    else if (state->extraInfoType == Stavlex_ErrorState::kSharedText)
    {
        text.Append(" ");
        Stavlex_ExtraInfo_Describe(state->extraInfo, text);
    }

    if (*state && state->nativeCodeType == Stavlex_ErrorState::kErrno)
    {
        char description[1024];
        // This strerror_r returns the text, which need not lie in the description buffer.
        if (isDetailed)
            text.Append(" - %s", strerror_r(int(state->nativeCode), description, sizeof(description)));
        text.Append(" (errno:0x%08x)", uint32_t(state->nativeCode));
    }
    return text.length + 1;
}
