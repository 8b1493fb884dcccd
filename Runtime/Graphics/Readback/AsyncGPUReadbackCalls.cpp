/*
 * Binds the script side of asynchronous read-backs to the manager. One table answers questions
 * about a request that exists, the other makes new requests from buffers and textures. A request
 * is only a handle: each question looks its record up again, and a record that has been recycled
 * gives a fixed answer instead of stale data. New requests are all brought to one of two manager
 * calls, one for buffers and one for textures, which check them.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Readback/ScriptReadbackCallback.h"
#include "Runtime/Graphics/Texture.h"

namespace
{
using Request = AsyncGPUReadbackRequest;

/// Returns the function's result for the request's record, or `gone` when there is none.
template <class Result, class Function>
Result Ask(const Request& request, Result gone, Function function)
{
    // The record is looked up for each question, since it may have been recycled for another
    // request in the meantime. The cast lets functions return wider types than the script gets,
    // such as a 64-bit layer size as an int.
    const AsyncGPUReadbackRecord* record = request.Find();
    return record ? Result(function(*record)) : gone;
}

#define REQUEST "QuarnEngine.Rendering.AsyncGPUReadbackRequest"
const CoreInternalCalls s_RequestCalls(
    []
    {
        // Only asks how far it is and returns at once. Should it be over, its callback runs within
        // this call.
        BindInternalCall(REQUEST "::Update_Injected",
                         [](const Request& self) { AsyncGPUReadbackManager::Get().Update(self, false); });
        // Blocks until the device has finished, then runs the callback before it returns.
        BindInternalCall(REQUEST "::WaitForCompletion_Injected",
                         [](const Request& self) { AsyncGPUReadbackManager::Get().Update(self, true); });
        // A request without a record counts as done, so that a script that loops until it is done
        // comes to an end. A failed one is done as well.
        BindInternalCall(
            REQUEST "::IsDone_Injected", [](const Request& self)
            { return Ask(self, true, [](auto& record) { return record.data.GetStatus() != kAsyncReadbackPending; }); });
        // A request without a record counts as failed: its data can't be had any more. Together
        // with the answer above, a refused or outdated request is both done and in error.
        BindInternalCall(
            REQUEST "::HasError_Injected", [](const Request& self)
            { return Ask(self, true, [](auto& record) { return record.data.GetStatus() == kAsyncReadbackFailed; }); });
        BindInternalCall(
            REQUEST "::GetLayerCount_Injected",
            [](const Request& self)
            {
                // The number of layers is known from the request, so it is told while the data are
                // still under way.
                return Ask(self, 0,
                           [](auto& record)
                           { return record.data.GetStatus() != kAsyncReadbackFailed ? record.data.GetDepth() : 0; });
            });
        BindInternalCall(
            REQUEST "::GetLayerDataSize_Injected",
            [](const Request& self)
            {
                // Unlike the number of layers, the size stays 0 until the data are there. A script
                // that multiplies the two gets 0 bytes before then.
                return Ask(self, 0,
                           [](auto& record)
                           { return record.data.GetStatus() == kAsyncReadbackDone ? record.data.GetLayerSize() : 0; });
            });
        // For a buffer the width is the number of bytes read, and height and depth are 1: a read
        // of 256 bytes gives 256, 1 and 1.
        BindInternalCall(REQUEST "::GetWidth_Injected", [](const Request& self)
                         { return Ask(self, 0, [](auto& record) { return record.data.GetWidth(); }); });
        BindInternalCall(REQUEST "::GetHeight_Injected", [](const Request& self)
                         { return Ask(self, 0, [](auto& record) { return record.data.GetHeight(); }); });
        BindInternalCall(REQUEST "::GetDepth_Injected", [](const Request& self)
                         { return Ask(self, 0, [](auto& record) { return record.data.GetDepth(); }); });
        BindInternalCall(REQUEST "::GetForcePlayerLoopUpdate_Injected", [](const Request& self)
                         { return Ask(self, false, [](auto& record) { return record.forcePlayerLoopUpdate; }); });
        BindInternalCall(REQUEST "::SetForcePlayerLoopUpdate_Injected",
                         [](const Request& self, bool force)
                         {
                             // An outdated handle must not change the record, which may belong to
                             // someone else's request by now.
                             if (AsyncGPUReadbackRecord* record = self.Find())
                                 record->forcePlayerLoopUpdate = force;
                         });
        BindInternalCall(REQUEST "::SetScriptingCallback_Injected",
                         [](const Request& self, ScriptingObjectPtr callback)
                         {
                             // A null callback is ignored and leaves one that was set before in
                             // place. When the request is already over or gone, the new one is
                             // invoked during this call.
                             if (callback)
                                 AsyncGPUReadbackManager::Get().SetCallback(
                                     self, std::make_unique<ScriptReadbackCallback>(callback));
                         });
        BindInternalCall(REQUEST "::GetDataRaw_Injected",
                         [](const Request& self, int32_t layer)
                         {
                             // A negative layer becomes a huge number, -1 being 4294967295, and
                             // fails the range check of GetLayerData. That returns null, as it
                             // does for data that aren't there yet.
                             return Ask(self, static_cast<void*>(nullptr),
                                        [=](auto& record) { return record.data.GetLayerData(uint32_t(layer)); });
                         });
    });
#undef REQUEST

// --- Making them ---

template <class Buffer>
Request ReadWholeBuffer(Buffer buffer, const ReadbackNativeArrayData* array)
{
    // The size goes in twice, as what the buffer has and as what to read, so only an empty or too
    // large buffer fails the range check. 100 elements of 16 bytes are a read of 1600 bytes at
    // offset 0.
    const uint64_t size = buffer->GetCount() * buffer->GetStride();
    return AsyncGPUReadbackManager::Get().RequestBuffer(buffer->GetBufferID(), size, size, 0, array);
}

// Size and offset are bytes, not elements. Of a buffer with 1024 bytes, 64 at offset 960 can be
// read, but 64 at offset 1000 are refused.
template <class Buffer>
Request ReadBuffer(Buffer buffer, int32_t size, int32_t offset, const ReadbackNativeArrayData* array)
{
    // Negative numbers are too large.
    return AsyncGPUReadbackManager::Get().RequestBuffer(buffer->GetBufferID(), buffer->GetCount() * buffer->GetStride(),
                                                        uint32_t(size), uint32_t(offset), array);
}

using SourceTexture = Required<Texture, "src">;

// The region and format arrive unchecked; the manager validates both and returns an empty request
// when it refuses them.
Request ReadTexture(SourceTexture texture, const TextureRegion& region, GraphicsFormat format,
                    const ReadbackNativeArrayData* array)
{
    return AsyncGPUReadbackManager::Get().RequestTexture(texture.native, region, format, array);
}

#define READBACK "QuarnEngine.Rendering.AsyncGPUReadback::"
// The numbered variants differ only in what the script leaves out: the range of a buffer, or the
// region and format of a texture. What is left out is filled in here, so the manager sees complete
// requests.
const CoreInternalCalls s_ReadbackCalls(
    []
    {
        BindInternalCall(READBACK "WaitAllRequests", [] { AsyncGPUReadbackManager::Get().WaitAllRequests(); });

        using WholeBuffer = Required<GraphicsBuffer, "buffer">;
        using SourceBuffer = Required<GraphicsBuffer, "src">;
        // Both script types of buffers are a GraphicsBuffer here and share one function.
        BindInternalCall<&ReadWholeBuffer<WholeBuffer>>(READBACK "Request_Internal_ComputeBuffer_1_Injected");
        BindInternalCall<&ReadWholeBuffer<WholeBuffer>>(READBACK "Request_Internal_GraphicsBuffer_1_Injected");
        BindInternalCall<&ReadBuffer<SourceBuffer>>(READBACK "Request_Internal_ComputeBuffer_2_Injected");
        BindInternalCall<&ReadBuffer<SourceBuffer>>(READBACK "Request_Internal_GraphicsBuffer_2_Injected");

        BindInternalCall(READBACK "Request_Internal_Texture_1_Injected",
                         [](SourceTexture texture, uint32_t mip, const ReadbackNativeArrayData* array) {
                             // A level that the texture lacks still yields a region, of at least
                             // one pixel each way. The manager then refuses it by its mip number.
                             return ReadTexture(texture, TextureRegion::OfLevel(texture, mip),
                                                texture->GetGraphicsFormat(), array);
                         });
        BindInternalCall(
            READBACK "Request_Internal_Texture_2_Injected",
            [](SourceTexture texture, uint32_t mip, GraphicsFormat format, const ReadbackNativeArrayData* array)
            { return ReadTexture(texture, TextureRegion::OfLevel(texture, mip), format, array); });
        BindInternalCall(
            READBACK "Request_Internal_Texture_3_Injected",
            [](SourceTexture texture, uint32_t mip, uint32_t x, uint32_t width, uint32_t y, uint32_t height, uint32_t z,
               uint32_t depth, const ReadbackNativeArrayData* array) {
                // The values follow the order of the region's fields, each offset before its size.
                // They all have the same type, so a swapped pair would compile and read the wrong
                // box.
                return ReadTexture(texture, {mip, x, width, y, height, z, depth}, texture->GetGraphicsFormat(), array);
            });
        BindInternalCall(READBACK "Request_Internal_Texture_4_Injected",
                         [](SourceTexture texture, uint32_t mip, uint32_t x, uint32_t width, uint32_t y,
                            uint32_t height, uint32_t z, uint32_t depth, GraphicsFormat format,
                            const ReadbackNativeArrayData* array) {
                             return ReadTexture(texture, {mip, x, width, y, height, z, depth}, format, array);
                         });
    });
#undef READBACK
} // namespace
