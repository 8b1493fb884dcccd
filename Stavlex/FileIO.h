#pragma once

#include "Stavlex/ErrorState.h"

// These read and write files for scripts, at explicit offsets. The engine's own files go through Runtime/Files.

using Stavlex_FileIO_Handle = uint64_t; // the descriptor
constexpr Stavlex_FileIO_Handle kStavlex_FileIO_Invalid = UINT64_MAX;

/// Take at least one of the first two, and at most one of the others.
enum Stavlex_FileIO_OpenFlags : uint32_t
{
    kStavlex_FileIO_Read = 1,
    kStavlex_FileIO_Write = 2,
    kStavlex_FileIO_OpenOrCreate = 4, ///< keeps the contents of an existing file
    kStavlex_FileIO_CreateAlways = 8,
};

/// The only kind of native handle: a descriptor.
constexpr uint32_t kStavlex_FileIO_Descriptor = 1;

Stavlex_FileIO_Handle Stavlex_FileIO_SyncOpen(const char* path, uint32_t openFlags, Stavlex_ErrorState* error);
Stavlex_FileIO_Handle Stavlex_FileIO_SyncFileFromNativeHandle(uint32_t nativeHandle, uint32_t nativeHandleType);

/// These return how many bytes were handled. At the end of the file, and after an error, there are fewer than asked
/// for.
uint64_t Stavlex_FileIO_SyncRead(Stavlex_FileIO_Handle file, uint64_t offset, void* buffer, uint64_t size,
                                 Stavlex_ErrorState* error);
uint64_t Stavlex_FileIO_SyncWrite(Stavlex_FileIO_Handle file, uint64_t offset, const void* buffer, uint64_t size,
                                  Stavlex_ErrorState* error);

/// Returns when the data is on the device.
void Stavlex_FileIO_SyncFlush(Stavlex_FileIO_Handle file, Stavlex_ErrorState* error);
void Stavlex_FileIO_SyncSetFileSize(Stavlex_FileIO_Handle file, uint64_t size, Stavlex_ErrorState* error);
uint64_t Stavlex_FileIO_SyncGetFileSize(Stavlex_FileIO_Handle file, Stavlex_ErrorState* error);
void Stavlex_FileIO_SyncClose(Stavlex_FileIO_Handle file, Stavlex_ErrorState* error);
