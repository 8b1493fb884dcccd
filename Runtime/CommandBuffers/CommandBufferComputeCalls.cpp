/*
 * Connects the rest of the script class CommandBuffer to native code: compute shader parameters
 * and dispatches, random write targets, buffer contents, read-backs and fences. Most functions
 * turn script arguments into IDs, byte ranges or regions and record one command in the buffer they
 * receive. Checks differ by group: a negative kernel raises an exception but is still recorded,
 * while a bad random write index is not. Ray tracing calls record nothing at all. Script methods
 * for the two kinds of buffer often share one function, and the static object at the end gathers
 * the bindings.
 */
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/GraphicsFence.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RayTracing/RayTracingAccelerationStructure.h"
#include "Runtime/Shaders/RayTracing/RayTracingShader.h"

#include <algorithm>

// Also used inside REQUEST further down, where a method's number is joined on as a third piece of
// the same literal.
#define COMMAND_BUFFER "QuarnEngine.Rendering.CommandBuffer::"

// Compute shaders, buffers, read-backs and fences.

namespace
{
using Buffer = NativeReceiver<RenderingCommandBuffer>;
using Shader = Required<ComputeShader, "computeShader">;

// --- What compute shaders read ---

template <ComputeValue::Type kType, class T>
void SetValue(Buffer self, Shader shader, FastPropertyName name, T value)
{
    // The value travels as raw bytes with a type and a size: a float is 4 bytes of kFloat. When T
    // is a reference, as SetStruct makes it, sizeof and the address both refer to the struct
    // itself, not to a pointer.
    self->AddSetComputeParam(shader->GetInstanceID(), name, kType, &value, sizeof(value));
}
/// All numbers of one struct are floats of their own.
template <class T>
void SetStruct(Buffer self, Shader shader, FastPropertyName name, const T& value)
{
    // T is spelled out as a reference, which avoids a copy of the struct. With kFloat, a Vector4f
    // is recorded as 16 bytes, meaning four floats, and a Matrix4x4f as 64 bytes, meaning sixteen.
    SetValue<ComputeValue::kFloat, const T&>(self, shader, name, value);
}
// For arrays, the type describes one element and the byte size tells how many there are: three
// vectors are 48 bytes of kVector. An empty span is still recorded, with a size of 0.
template <ComputeValue::Type kType, class T>
void SetValues(Buffer self, Shader shader, FastPropertyName name, std::span<const T> values)
{
    self->AddSetComputeParam(shader->GetInstanceID(), name, kType, values.data(), values.size_bytes());
}

// Buffers and textures are set for one kernel of the shader, which is why both take a kernel
// index. Numbers and constant buffers are set for the shader as a whole and take none.
void SetBuffer(Buffer self, Shader shader, int32_t kernel, FastPropertyName name, Held<GraphicsBuffer> buffer)
{
    self->AddSetComputeBufferParam(shader->GetInstanceID(), kernel, name, GetBufferID(buffer));
}

// The offset and size select the part of the buffer that the shader sees. They are passed on
// without being compared to the buffer's length here.
void SetConstantBuffer(Buffer self, Shader shader, FastPropertyName name, Held<GraphicsBuffer> buffer, uint32_t offset,
                       uint32_t size)
{
    self->AddSetComputeConstantBufferParam(shader->GetInstanceID(), name, GetBufferID(buffer), offset, size);
}

void SetComputeTextureParam(Buffer self, Shader shader, int32_t kernel, FastPropertyName name,
                            const RenderTargetIdentifier& texture, int32_t mipLevel, int32_t element)
{
    self->AddSetComputeTextureParam(shader->GetInstanceID(), kernel, name, texture, mipLevel, element);
}

void BindParams()
{
    // Each script method gets its own instance of the templates above. The type tag and the C++
    // type are chosen separately, so a new line has to keep the two in step: kInt with int32_t,
    // kFloat with float.
    BindInternalCall<&SetValue<ComputeValue::kFloat, float>>(COMMAND_BUFFER "SetComputeFloatParam");
    BindInternalCall<&SetValue<ComputeValue::kInt, int32_t>>(COMMAND_BUFFER "SetComputeIntParam");
    BindInternalCall<&SetStruct<Vector4f>>(COMMAND_BUFFER "SetComputeVectorParam_Injected");
    BindInternalCall<&SetStruct<Matrix4x4f>>(COMMAND_BUFFER "SetComputeMatrixParam_Injected");
    BindInternalCall<&SetValues<ComputeValue::kVector, Vector4f>>(COMMAND_BUFFER "SetComputeVectorArrayParam");
    BindInternalCall<&SetValues<ComputeValue::kMatrix, Matrix4x4f>>(COMMAND_BUFFER "SetComputeMatrixArrayParam");
    BindInternalCall<&SetValues<ComputeValue::kFloat, float>>(COMMAND_BUFFER "Internal_SetComputeFloats");
    BindInternalCall<&SetValues<ComputeValue::kInt, int32_t>>(COMMAND_BUFFER "Internal_SetComputeInts");

    BindInternalCall<&SetComputeTextureParam>(COMMAND_BUFFER "Internal_SetComputeTextureParam");
    BindInternalCall<&SetBuffer>(COMMAND_BUFFER "Internal_SetComputeBufferParam");
    BindInternalCall<&SetBuffer>(COMMAND_BUFFER "Internal_SetComputeGraphicsBufferParam");
    // The script already holds a buffer ID here, so there is no GraphicsBuffer to ask for one. The
    // recorded command is the same as in SetBuffer.
    BindInternalCall(COMMAND_BUFFER "Internal_SetComputeGraphicsBufferHandleParam_Injected",
                     [](Buffer self, Shader shader, int32_t kernel, FastPropertyName name, const GfxBufferID& buffer)
                     { self->AddSetComputeBufferParam(shader->GetInstanceID(), kernel, name, buffer); });
    BindInternalCall<&SetConstantBuffer>(COMMAND_BUFFER "Internal_SetComputeConstantComputeBufferParam");
    BindInternalCall<&SetConstantBuffer>(COMMAND_BUFFER "Internal_SetComputeConstantGraphicsBufferParam");
    BindInternalCall(COMMAND_BUFFER "Internal_SetComputeParamsFromMaterial",
                     [](Buffer self, Shader shader, int32_t kernel, Material* material)
                     { self->AddSetComputeParamsFromMaterial(shader->GetInstanceID(), kernel, material); });
}

// --- Running them. A wrong kernel is told, and recorded all the same. ---

void CheckKernel(int32_t kernel, ScriptingExceptionPtr* exception)
{
    // Only sets the exception and returns nothing, so the caller carries on. Just negative indices
    // are caught; an index beyond the shader's last kernel passes this check.
    if (kernel < 0)
        *exception = CreateArgumentException("kernelIndex is negative");
}

// The group counts come from the arguments buffer, read at the offset when the dispatch runs, so
// they can't be known while recording.
void DispatchIndirect(Buffer self, Shader shader, int32_t kernel, Held<GraphicsBuffer> arguments, uint32_t offset,
                      ScriptingExceptionPtr* exception)
{
    CheckKernel(kernel, exception);
    self->AddDispatchComputeIndirect(shader->GetInstanceID(), kernel, GetBufferID(arguments), offset);
}

// The three numbers are counts of thread groups, not of threads; the shader's own group size
// multiplies them. A shader with groups of 8 by 8 by 1 covers 64 by 64 threads with x = 8, y = 8
// and z = 1.
void DispatchCompute(Buffer self, Shader shader, int32_t kernel, int32_t x, int32_t y, int32_t z,
                     ScriptingExceptionPtr* exception)
{
    CheckKernel(kernel, exception);
    self->AddDispatchCompute(shader->GetInstanceID(), kernel, x, y, z);
}

void BindDispatches()
{
    BindInternalCall<&DispatchCompute>(COMMAND_BUFFER "Internal_DispatchCompute");
    BindInternalCall<&DispatchIndirect>(COMMAND_BUFFER "Internal_DispatchComputeIndirect");
    BindInternalCall<&DispatchIndirect>(COMMAND_BUFFER "Internal_DispatchComputeIndirectGraphicsBuffer");
}

// --- Ray tracing, which no device has: arguments are checked, and that is all. ---

using RayShader = Required<RayTracingShader, "rayTracingShader">;
using AccelerationStructure = RayTracingAccelerationStructure;

// The empty body still needs its full parameter list: it has to match what the script passes, and
// the RayShader type is what makes the shader a required argument. Each use below spells out the
// remaining types as A.
template <class... A>
void IgnoreForRays(Buffer, RayShader, A...)
{
}

// Raises an exception if any of the three sizes is 0, so 1920 by 1080 with a depth of 0 is
// refused. With valid sizes it returns without recording anything; the ray generation name and the
// camera are not read.
void DispatchRays(Buffer, RayShader shader, ScriptingStringPtr rayGenName, uint32_t width, uint32_t height,
                  uint32_t depth, Object* camera, ScriptingExceptionPtr* exception)
{
    if (width == 0 || height == 0 || depth == 0)
        *exception = CreateArgumentException(
            "Unable to execute DispatchRays for Ray Tracing Shader \"%s\". Width, height and depth "
            "must be above zero!",
            shader->GetName());
}

void BindRayTracing()
{
    using Name = FastPropertyName;
    using AnyBuffer = Held<GraphicsBuffer>;
    BindInternalCall<&IgnoreForRays<Name, AnyBuffer>>(COMMAND_BUFFER "Internal_SetRayTracingBufferParam");
    BindInternalCall<&IgnoreForRays<Name, AnyBuffer, int32_t, int32_t>>(
        COMMAND_BUFFER "Internal_SetRayTracingConstantComputeBufferParam");
    BindInternalCall<&IgnoreForRays<Name, AnyBuffer, int32_t, int32_t>>(
        COMMAND_BUFFER "Internal_SetRayTracingConstantGraphicsBufferParam");
    BindInternalCall<&IgnoreForRays<Name, const RenderTargetIdentifier*>>(COMMAND_BUFFER
                                                                          "Internal_SetRayTracingTextureParam");
    BindInternalCall<&IgnoreForRays<Name, float>>(COMMAND_BUFFER "Internal_SetRayTracingFloatParam");
    BindInternalCall<&IgnoreForRays<Name, int32_t>>(COMMAND_BUFFER "Internal_SetRayTracingIntParam");
    BindInternalCall<&IgnoreForRays<Name, const Vector4f*>>(COMMAND_BUFFER
                                                            "Internal_SetRayTracingVectorParam_Injected");
    BindInternalCall<&IgnoreForRays<Name, const Matrix4x4f*>>(COMMAND_BUFFER
                                                              "Internal_SetRayTracingMatrixParam_Injected");
    // These four script methods take arrays of different element types, but an array arrives as
    // the same ScriptingArrayPtr whatever it holds, so one instance of the template serves them
    // all.
    for (const char* name :
         {COMMAND_BUFFER "Internal_SetRayTracingVectorArrayParam",
          COMMAND_BUFFER "Internal_SetRayTracingMatrixArrayParam", COMMAND_BUFFER "Internal_SetRayTracingFloats",
          COMMAND_BUFFER "Internal_SetRayTracingInts"})
        BindInternalCall<&IgnoreForRays<Name, ScriptingArrayPtr>>(name);
    BindInternalCall<&IgnoreForRays<Name, Held<AccelerationStructure>>>(COMMAND_BUFFER
                                                                        "Internal_SetRayTracingAccelerationStructure");
    BindInternalCall<&IgnoreForRays<ScriptingStringPtr>>(COMMAND_BUFFER "SetRayTracingShaderPass");
    BindInternalCall(
        COMMAND_BUFFER "Internal_BuildRayTracingAccelerationStructure_Injected",
        [](Buffer, Required<AccelerationStructure, "accelerationStructure">, const Vector3f& relativeOrigin) {});
    BindInternalCall<&DispatchRays>(COMMAND_BUFFER "Internal_DispatchRays");
}

// --- Random writes ---

bool CheckIndex(int32_t index, ScriptingExceptionPtr* exception)
{
    // The limit belongs to the graphics device, so an index that works on one device can be
    // refused on another.
    const int32_t count = int32_t(GetGraphicsCaps().m_MaxRandomWriteTargets);
    // With 8 targets, indices 0 to 7 pass, while -1 and 8 each get their own message.
    if (index < 0)
        *exception = CreateIndexOutOfRangeException("index must be positive");
    else if (index >= count)
        *exception = CreateIndexOutOfRangeException("index (%d) must be less than the number of random write targets "
                                                    "(%d)",
                                                    index, count);
    // The result is read back from the exception parameter, so that parameter has to be empty on
    // entry; an exception set earlier would make a good index fail as well.
    return !*exception;
}

void SetRandomWriteBuffer(Buffer self, int32_t index, Required<GraphicsBuffer, "uav"> buffer, bool keepsCounter,
                          ScriptingExceptionPtr* exception)
{
    // A refused index leaves the buffer as it was, unlike a negative kernel, whose dispatch is
    // recorded despite the exception.
    if (CheckIndex(index, exception))
        self->AddSetRandomWriteTarget(index, buffer.native, keepsCounter);
}

void SetRandomWriteTargetTexture(Buffer self, int32_t index, const RenderTargetIdentifier& target,
                                 ScriptingExceptionPtr* exception)
{
    // The same check guards textures, because buffers and textures share one range of random write
    // slots.
    if (CheckIndex(index, exception))
        self->AddSetRandomWriteTarget(index, target);
}

void BindRandomWrites()
{
    BindInternalCall<&SetRandomWriteTargetTexture>(COMMAND_BUFFER "SetRandomWriteTarget_Texture");
    BindInternalCall<&SetRandomWriteBuffer>(COMMAND_BUFFER "SetRandomWriteTarget_Buffer");
    BindInternalCall<&SetRandomWriteBuffer>(COMMAND_BUFFER "SetRandomWriteTarget_GraphicsBuffer");
    BindInternalCall(COMMAND_BUFFER "ClearRandomWriteTargets", [](Buffer self) { self->AddClearRandomWriteTargets(); });
}

// --- Contents of buffers ---

using Destination = Required<GraphicsBuffer, "buffer">;

void SetNativeData(Buffer self, Destination buffer, const uint8_t* data, int32_t dataStart, int32_t bufferStart,
                   int32_t count, int32_t elementSize, ScriptingExceptionPtr* exception)
{
    // The casts to unsigned turn a negative start or count into a huge number, which the range
    // check then sees as too large. The result is the number of bytes to copy, and 0 means that
    // nothing is to be recorded.
    const size_t size = buffer->ValidateDataRange(uint64_t(bufferStart), uint64_t(count), uint64_t(elementSize),
                                                  "GraphicsBuffer.SetData()", exception);
    // Both starts count elements, not bytes. With elements of 16 bytes, a dataStart of 2 reads
    // from byte 32 and a bufferStart of 4 writes at byte 64. Widening to 64 bits before
    // multiplying keeps large products from overflowing.
    if (size > 0 && data)
        self->AddSetGraphicsBufferData(buffer->GetBufferID(), data + int64_t(dataStart) * elementSize, size,
                                       size_t(bufferStart) * size_t(elementSize));
}

/// Sets no more than the array has.
void SetData(Buffer self, Destination buffer, ScriptingArrayPtr data, int32_t dataStart, int32_t bufferStart,
             int32_t count, int32_t elementSize, ScriptingExceptionPtr* exception)
{
    // A null array counts as empty, so it ends up recording nothing and raises no exception.
    const int64_t length = data ? int64_t(GetScriptingArrayLength(data)) : 0;
    // An array of 10 with a dataStart of 8 leaves 2 elements, so a count of 5 is cut to 2. A start
    // of 12, or a negative one, leaves 0, and the call then does nothing. A negative count is not
    // raised to 0: it is the smaller value, so it reaches the range check in SetNativeData.
    const int64_t available = dataStart >= 0 ? std::max<int64_t>(length - dataStart, 0) : 0;
    if (available > 0)
        SetNativeData(self, buffer, GetScriptingArrayElements<uint8_t>(data), dataStart, bufferStart,
                      int32_t(std::min<int64_t>(count, available)), elementSize, exception);
}

void SetCounterValue(Buffer self, Held<GraphicsBuffer> buffer, uint32_t value)
{
    self->AddSetGraphicsBufferCounterValue(buffer, value);
}

// The offset is in the destination, where the counter's value is written; the source needs none,
// since its counter is kept apart from its contents.
void CopyCounterValue(Buffer self, Held<GraphicsBuffer> source, Held<GraphicsBuffer> destination, uint32_t offset)
{
    self->AddCopyCounterValue(source, destination, offset);
}

void BindBufferContents()
{
    BindInternalCall<&SetNativeData>(COMMAND_BUFFER "InternalSetComputeBufferNativeData");
    BindInternalCall<&SetNativeData>(COMMAND_BUFFER "InternalSetGraphicsBufferNativeData");
    BindInternalCall<&SetData>(COMMAND_BUFFER "InternalSetComputeBufferData");
    BindInternalCall<&SetData>(COMMAND_BUFFER "InternalSetGraphicsBufferData");
    BindInternalCall<&SetCounterValue>(COMMAND_BUFFER "InternalSetComputeBufferCounterValue");
    BindInternalCall<&SetCounterValue>(COMMAND_BUFFER "InternalSetGraphicsBufferCounterValue");
    // Four script methods cover the pairings of the two script buffer types. Source and
    // destination both arrive as a GraphicsBuffer, so one function is enough.
    BindInternalCall<&CopyCounterValue>(COMMAND_BUFFER "CopyCounterValueCC");
    BindInternalCall<&CopyCounterValue>(COMMAND_BUFFER "CopyCounterValueGC");
    BindInternalCall<&CopyCounterValue>(COMMAND_BUFFER "CopyCounterValueCG");
    BindInternalCall<&CopyCounterValue>(COMMAND_BUFFER "CopyCounterValueGG");
    BindInternalCall(COMMAND_BUFFER "CopyBufferImpl", [](Buffer self, Required<GraphicsBuffer, "source"> source,
                                                         Required<GraphicsBuffer, "dest"> destination)
                     { self->AddCopyBuffer(source->GetBufferID(), destination->GetBufferID()); });
}

// --- Read-backs ---

using SourceBuffer = Required<GraphicsBuffer, "src">;
using SourceTexture = Required<Texture, "src">;
using Callback = Required<ScriptingObjectPtr, "callback">;
using Array = const ReadbackNativeArrayData*;

// Passes the buffer's full size in bytes, count times stride, as well as the size and offset that
// were asked for, so that the request can be compared with what the buffer holds.
void ReadBuffer(Buffer self, SourceBuffer buffer, uint32_t size, uint32_t offset, Callback callback, Array array)
{
    self->AddRequestAsyncReadback(buffer->GetBufferID(), buffer->GetCount() * buffer->GetStride(), size, offset,
                                  {callback, array});
}

// The full size is given twice, once as the buffer's size and once as the amount to read. A buffer
// of 100 elements of 16 bytes gives 1600, 1600 and an offset of 0.
void ReadWholeBuffer(Buffer self, SourceBuffer buffer, Callback callback, Array array)
{
    const uint64_t size = buffer->GetCount() * buffer->GetStride();
    self->AddRequestAsyncReadback(buffer->GetBufferID(), size, size, 0, {callback, array});
}

// The texture variants below all end here. They differ only in how they fill in what the script
// left out: the region, the format or both.
void ReadTexture(Buffer self, SourceTexture texture, const TextureRegion& region, GraphicsFormat format,
                 Callback callback, Array array)
{
    self->AddRequestAsyncReadback(*texture, region, format, {callback, array});
}

void BindReadbacks()
{
// Shortens the names below, which differ only in their final number, and is undefined again after
// the last of them.
#define REQUEST COMMAND_BUFFER "Internal_RequestAsyncReadback_"
    BindInternalCall<&ReadWholeBuffer>(REQUEST "1");
    BindInternalCall<&ReadWholeBuffer>(REQUEST "8");
    BindInternalCall<&ReadBuffer>(REQUEST "2");
    BindInternalCall<&ReadBuffer>(REQUEST "9");
    BindInternalCall(REQUEST "3",
                     [](Buffer self, SourceTexture texture, Callback callback, Array array) {
                         // With neither level nor format given, this reads the whole of mip level
                         // 0 in the texture's own format, so no conversion is asked for.
                         ReadTexture(self, texture, TextureRegion::OfLevel(texture, 0), texture->GetGraphicsFormat(),
                                     callback, array);
                     });
    BindInternalCall(REQUEST "4",
                     [](Buffer self, SourceTexture texture, uint32_t mip, Callback callback, Array array) {
                         ReadTexture(self, texture, TextureRegion::OfLevel(texture, mip), texture->GetGraphicsFormat(),
                                     callback, array);
                     });
    BindInternalCall(REQUEST "5", [](Buffer self, SourceTexture texture, uint32_t mip, GraphicsFormat format,
                                     Callback callback, Array array)
                     { ReadTexture(self, texture, TextureRegion::OfLevel(texture, mip), format, callback, array); });
    // The script gives each position next to its size: x, width, y, height, z, depth. The braces
    // fill TextureRegion in that same order, so reordering its fields would mix up positions and
    // sizes without a compile error.
    BindInternalCall(REQUEST "6",
                     [](Buffer self, SourceTexture texture, uint32_t mip, uint32_t x, uint32_t width, uint32_t y,
                        uint32_t height, uint32_t z, uint32_t depth, Callback callback, Array array) {
                         ReadTexture(self, texture, {mip, x, width, y, height, z, depth}, texture->GetGraphicsFormat(),
                                     callback, array);
                     });
    BindInternalCall(REQUEST "7",
                     [](Buffer self, SourceTexture texture, uint32_t mip, uint32_t x, uint32_t width, uint32_t y,
                        uint32_t height, uint32_t z, uint32_t depth, GraphicsFormat format, Callback callback,
                        Array array) {
                         ReadTexture(self, texture, {mip, x, width, y, height, z, depth}, format, callback, array);
                     });
#undef REQUEST
    // Waiting is recorded as a command of its own, so its place among the other commands matters:
    // it belongs after the requests that it is meant to wait for.
    BindInternalCall(COMMAND_BUFFER "WaitAllAsyncReadbackRequests",
                     [](Buffer self) { self->AddWaitAllAsyncReadbackRequests(); });
}

// A new Bind function has to be added to this list to take effect. The two fence calls have no
// group of their own and are bound directly here.
const CoreInternalCalls s_Calls(
    []
    {
        BindParams();
        BindDispatches();
        BindRayTracing();
        BindRandomWrites();
        BindBufferContents();
        BindReadbacks();
        // Unlike most calls here, this one returns a result to the script: the fence is handed
        // back while recording, so that the script can pass it to a wait, perhaps in another
        // buffer.
        BindInternalCall(COMMAND_BUFFER "CreateGPUFence_Internal", [](Buffer self, uint32_t type, uint32_t stage)
                         { return self->AddCreateGPUFence(type, stage); });
        BindInternalCall(COMMAND_BUFFER "WaitOnGPUFence_Internal",
                         [](Buffer self, GraphicsFence* fence, uint32_t stage)
                         {
                             // A null fence leaves nothing to wait for, so no command is recorded
                             // and no exception is raised. The check also keeps the dereference
                             // below valid.
                             if (fence)
                                 self->AddWaitOnGPUFence(*fence, stage);
                         });
    });
} // namespace
