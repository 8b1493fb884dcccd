#pragma once

#include "Stavlex/FileIO.h"

// Asynchronous reading without a thread of its own: the thread that takes results from the queue also does the reading.
//
//     Stavlex_FileIO_EventQueue* queue = Stavlex_FileIO_EventQueue_Create();
//     Stavlex_FileIO_AsyncFile* file = Stavlex_FileIO_AsyncOpen(queue, path, 1, 0);
//     Stavlex_FileIO_AsyncRead(file, &request, 1, 2, 0);
//     Stavlex_FileIO_AsyncClose(file);
//
//     // Each thread that is to take part:
//     Stavlex_FileIO_EventQueue_Result result;
//     while (Stavlex_FileIO_EventQueue_Dequeue(queue, &result, 1, timeout) == 1)
//         if (result.type == kStavlex_FileIO_WorkToPerform)
//             result.GetWork()(result.userdata);
//
// Any thread may call these. A file's open is reported before its reads, its close after them.

struct Stavlex_FileIO_AsyncFile;

struct Stavlex_FileIO_EventQueue
{
    virtual ~Stavlex_FileIO_EventQueue() = default;
};

struct Stavlex_FileIO_ReadRequest
{
    uint64_t offset;
    void* buffer;
    uint64_t size;
};

enum Stavlex_FileIO_ResultType : uint32_t
{
    kStavlex_FileIO_WorkToPerform = 1,
    kStavlex_FileIO_OpenFinished = 2, ///< the bytes are the file's size
    kStavlex_FileIO_ReadFinished = 3,
    kStavlex_FileIO_CloseFinished = 4,
};

struct Stavlex_FileIO_EventQueue_Result
{
    using Work = void (*)(uint64_t userdata);

    Stavlex_FileIO_ResultType type;
    uint64_t userdata;
    Stavlex_ErrorState error;
    uint64_t bytesTransferred; ///< of work to perform: the function

    Work GetWork() const { return reinterpret_cast<Work>(bytesTransferred); }
};
static_assert(sizeof(Stavlex_FileIO_EventQueue_Result) == 72); // scripts have the same record

Stavlex_FileIO_EventQueue* Stavlex_FileIO_EventQueue_Create();
/// Drops what has not been done yet. Nobody may use the queue or its files any more.
void Stavlex_FileIO_EventQueue_Free(Stavlex_FileIO_EventQueue* queue);

/// Opens for reading. Returns null without a queue or a path.
Stavlex_FileIO_AsyncFile* Stavlex_FileIO_AsyncOpen(Stavlex_FileIO_EventQueue* queue, const char* path,
                                                   uint64_t userdata, uint32_t priority);

/// Each request is reported on its own. Priority 0 is normal; anything else goes first.
void Stavlex_FileIO_AsyncRead(Stavlex_FileIO_AsyncFile* file, const Stavlex_FileIO_ReadRequest* requests,
                              uint32_t count, uint64_t userdata, uint32_t priority);

/// The reads that were asked for before still happen. The file must not be used after this.
void Stavlex_FileIO_AsyncClose(Stavlex_FileIO_AsyncFile* file);

/// Only waits for the first result. Returns how many were written: 0 after the time-out, or when the queue shuts down.
uint32_t Stavlex_FileIO_EventQueue_Dequeue(Stavlex_FileIO_EventQueue* queue, Stavlex_FileIO_EventQueue_Result* results,
                                           uint32_t count, uint32_t timeoutMilliseconds);

/// From now on nobody gets results. Wakes so many waiting threads.
void Stavlex_FileIO_EventQueue_Shutdown(Stavlex_FileIO_EventQueue* queue, uint32_t waiterCount);
