#pragma once

#include <cstdint>

/// The high byte is the family of functions that raises it.
enum class Stavlex_ErrorCode : uint32_t
{
    Success = 0x00000000,

    OutOfMemory = 0x01000000,
    OutOfSystemResources = 0x01000001,
    InvalidAddressRange = 0x01000002,
    InvalidArgument = 0x01000003,
    InvalidBufferSize = 0x01000004,
    InvalidState = 0x01000005,
    NotSupported = 0x01000006,
    Timeout = 0x01000007,

    UnsupportedAlignment = 0x02000000,
    InvalidPageSize = 0x02000001,
    InvalidPageCount = 0x02000002,
    UnsupportedPageState = 0x02000003,

    ThreadCannotJoinSelf = 0x03000000,

    NetworkInitializationError = 0x04000000,
    AddressInUse = 0x04000001,
    AddressUnreachable = 0x04000002,
    AddressFamilyNotSupported = 0x04000003,
    Disconnected = 0x04000004,

    InvalidPathname = 0x05000000,
    RequestedAccessIsNotAllowed = 0x05000001,
    IOError = 0x05000002,

    FailedToOpenDynamicLibrary = 0x06000000,
    FunctionNotFound = 0x06000001,

    UnexpectedError = 0xFFFFFFFF,
};

/// The last argument of every function of this library that can fail. It belongs to the caller, and one thread.
///
/// The first error stays: a function that finds one does nothing and returns its failure value. So a chain of calls
/// needs a single look at its end:
///
///     Stavlex_ErrorState error = {};
///     uint64_t file = Stavlex_FileIO_SyncOpen(path, kStavlex_FileIO_Read, &error);
///     uint64_t size = Stavlex_FileIO_SyncGetFileSize(file, &error);
///     if (error)
///         ...
struct Stavlex_ErrorState
{
    enum NativeCodeType : uint8_t
    {
        kNoNativeCode,
        kErrno
    };
    enum ExtraInfoType : uint8_t
    {
        kNoExtraInfo,
        kStaticText,
        kSharedText ///< the number of a text in the one place that all threads share: only the latest is kept
    };

    const char* sourceFile; ///< this and the next two are never known
    const char* function;
    uint32_t line;
    uint32_t reserved0;
    int64_t nativeCode;
    uint64_t extraInfo;
    Stavlex_ErrorCode code;
    NativeCodeType nativeCodeType;
    ExtraInfoType extraInfoType;
    uint16_t reserved1;

    explicit operator bool() const { return code != Stavlex_ErrorCode::Success; }

    /// These do nothing when the state holds an error already. An `errnoValue` of 0 is none.
    void Raise(Stavlex_ErrorCode newCode, int errnoValue = 0, const char* staticText = nullptr);
    void RaiseInvalidArgument();
    void RaiseFormatted(Stavlex_ErrorCode newCode, const char* format, ...) __attribute__((format(printf, 3, 4)));
};
static_assert(sizeof(Stavlex_ErrorState) == 48); // scripts have the same record

/// Writes what the state says, cut off where the buffer ends. Returns the length of the whole text with its terminator.
/// Verbosity 0 is the short form, 1 adds the system's own words.
uint32_t Stavlex_ErrorState_Explain(const Stavlex_ErrorState* state, char* buffer, uint32_t bufferLength,
                                    uint32_t verbosity);
