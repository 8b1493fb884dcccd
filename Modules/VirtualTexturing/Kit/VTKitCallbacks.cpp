/*
 * Lends the tile kit the engine's memory, log and file reading, through one shared object for
 * each. An asynchronous read starts in ReadAsync, which builds a command in storage that the
 * request brings along, and ends in Poll, which destroys the command once it has a result; the
 * request's state tells the two apart. ReadSync does the same at once, with a command of its own.
 * A file handle is a path on the heap, made by Open and deleted by Close.
 */
#include "Modules/VirtualTexturing/Kit/VTKitCallbacks.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"

static LazyStaticObject<VTKitLogger> s_Logger(kMemVirtualTexturing, "VirtualTexturing", "VTKitLogger");
static LazyStaticObject<VTKitAllocator> s_Allocator(kMemVirtualTexturing, "VirtualTexturing", "VTKitAllocator");
static VTKitReadCallbacks s_ReadCallbacks;

VTKitAllocator& GetVTKitAllocator()
{
    return *s_Allocator;
}
VTKitLogger& GetVTKitLogger()
{
    return *s_Logger;
}
VTKitReadCallbacks& GetVTKitReadCallbacks()
{
    return s_ReadCallbacks;
}

// --- Memory ---

void* VTKitAllocator::Allocate(size_t size)
{
    return AllocateAligned(size, 16);
}

// Serves both kinds of allocation, since Allocate is just AllocateAligned with 16 bytes and
// FreeAligned leads here.
void VTKitAllocator::Free(void* memory)
{
    FreeWithLabel(memory, kMemVirtualTexturing);
}

void* VTKitAllocator::AllocateAligned(size_t size, uint32_t alignment)
{
    return AllocateWithLabel(size, alignment, kMemVirtualTexturing, kMemoryFailureExpected);
}

// --- Messages ---

void VTKitLogger::Error(uint32_t, const char* message, const TileKit::SourcePosition& position)
{
    // The entry gets a bare pointer into this string, so the string has to live until
    // SubmitLogEntry returns.
    const core::string text = core::Format("Virtual texturing error %s: %s", position.function, message);
    LogEntry entry;
    entry.message = text.c_str();
    entry.mode = kError;
    entry.instanceID = -1;
    SubmitLogEntry(entry);
}

void VTKitLogger::Warning(const char* message)
{
    PrintfConsole("Virtual texturing warning: %s\n", message);
}

void VTKitLogger::Info(const char* message)
{
    PrintfConsole("Virtual texturing: %s\n", message);
}

// --- Reading ---

static AsyncReadCommand& GetCommand(const TileKit::ReadRequest& request)
{
    return *static_cast<AsyncReadCommand*>(request.commandStorage);
}

static void Fill(AsyncReadCommand& command, TileKit::ReadRequest& request)
{
    command.path = *static_cast<const core::string*>(request.file);
    command.buffer = request.buffer;
    command.size = request.size;
    command.offset = request.offset;
    command.userData = &request;
}

bool VTKitReadCallbacks::ReadAsync(TileKit::ReadRequest& request)
{
    // The storage needs at least GetCommandStorageSize() bytes and must stay in place until Poll
    // has destroyed the command.
    auto* const command = new (request.commandStorage) AsyncReadCommand;
    Fill(*command, request);
    request.state = TileKit::kReadRuns;
    GetAsyncReadManager().Request(*command);
    return true;
}

bool VTKitReadCallbacks::Poll(TileKit::ReadRequest& request)
{
    // Only a running request has a live command in its storage. Polling again after the end gives
    // kReadBroken, even after kReadDone, so the caller has to take the result the first time.
    if (request.state != TileKit::kReadRuns)
    {
        request.state = TileKit::kReadBroken;
        return true;
    }
    AsyncReadCommand& command = GetCommand(request);
    const ReadStatus status = command.status;
    if (status == kReadInProgress)
        return true;
    // A file that ends too early counts as broken here, unlike in ReadSync.
    request.state = status == kReadComplete ? TileKit::kReadDone : TileKit::kReadBroken;
    // The command was built in the request's storage, so it is destroyed by hand, and the storage
    // itself is not freed.
    command.~AsyncReadCommand();
    return true;
}

bool VTKitReadCallbacks::ReadSync(TileKit::ReadRequest& request)
{
    AsyncReadCommand command;
    Fill(command, request);
    GetAsyncReadManager().SyncRequest(command);
    return command.status == kReadComplete || command.status == kReadTruncated;
}

bool VTKitReadCallbacks::Open(const char* path, void*& file)
{
    if (!FileSystemEntry(path).Exists())
        return false;
    file = NewWithLabel<core::string>(kMemVirtualTexturing, path, kMemVirtualTexturing);
    return true;
}

void VTKitReadCallbacks::Close(void* file)
{
    DeleteWithLabel(static_cast<core::string*>(file), kMemVirtualTexturing);
}

uint32_t VTKitReadCallbacks::GetBlockSize()
{
    return 256 * 1024;
}

uint32_t VTKitReadCallbacks::GetCommandStorageSize()
{
    return sizeof(AsyncReadCommand);
}
