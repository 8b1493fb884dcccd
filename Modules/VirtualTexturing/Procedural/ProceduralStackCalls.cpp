/*
 * Connects the script methods for procedural texture stacks to native code. BindProceduralStacks
 * registers the functions under their script names. Calls on a stack fetch the manager anew each
 * time and pass the work on to it, whereas calls on requests that a script already has go straight
 * to ProceduralRequestPool, which finds the pool by the handle. Errors travel back through an
 * exception pointer, which also ends the loop over an array of requests.
 */
#include "Modules/VirtualTexturing/VirtualTexturingCalls.h"
#include "Modules/VirtualTexturing/VirtualTexturingManager.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/SharedMaterialData.h"

// Both macros stand before another string literal, and the compiler joins the two: BINDING
// "Destroy" ends in "Binding::Destroy".
#define BINDING "QuarnEngine.Rendering.VirtualTexturing.Procedural/Binding::"
#define LAYER "QuarnEngine.Rendering.VirtualTexturing.Procedural/GPUTextureStackRequestLayerParameters::"

namespace
{
/// The layout in which scripts hand over the parameters of a stack.
struct ScriptStackParams
{
    int32_t width;
    int32_t height;
    int32_t requestSlots;
    int32_t tileSize;
    ScriptingArrayPtr layers; ///< GraphicsFormats
    int32_t filterMode;
    int32_t borderSize;
    int32_t isMadeOnGpu;
    int32_t flags; ///< with either of the first two bits, the stack has a cache of its own
};
// Four integers take 16 bytes, the array pointer 8 and the other four integers 16 again, 40 in all
// without padding. Fields have to keep the order and size that scripts use.
static_assert(sizeof(ScriptStackParams) == 40);

// Scripts may still let go of their stacks when the module has gone.

TextureStackHandle Create(const ScriptStackParams& params)
{
    VirtualTexturingManager* const manager = GetVirtualTexturingManager();
    if (!manager)
        return 0;
    // Both bits of the mask lead to the same cache setting: flags of 1, 2 or 3 give the stack its
    // own, while 4 alone doesn't.
    ProceduralStackParams stack = {.width = params.width,
                                   .height = params.height,
                                   .requestSlots = params.requestSlots,
                                   .tileSize = params.tileSize,
                                   .filterMode = params.filterMode,
                                   .borderSize = params.borderSize,
                                   .isMadeOnGpu = params.isMadeOnGpu != 0,
                                   .hasOwnCpuCache = (params.flags & 3) != 0};
    // Without an array, the list of layers stays empty, and it is up to CreateProceduralStack to
    // deal with that.
    if (params.layers)
    {
        const auto* const formats = GetScriptingArrayElements<GraphicsFormat>(params.layers);
        stack.layers.assign(formats, formats + GetScriptingArrayLength(params.layers));
    }
    return manager->CreateProceduralStack(stack);
}

/// Goes through the requests until one raises an exception.
template <class Function>
void ForEachRequest(const RequestHandlePayload* requests, const void* others, const char* othersError, int32_t count,
                    ScriptingExceptionPtr* exception, const Function& function)
{
    // A missing handle array is reported ahead of a missing second array. A negative count raises
    // nothing here, and the loop below doesn't run for it.
    if (!requests || !others)
        *exception = CreateNullReferenceExceptionFormat("%s", requests ? othersError : "invalid handle array");
    else if (count == 0)
        *exception = CreateArgumentException("Length is zero");
    // The function writes to the same exception, so its error ends the loop as well. What was done
    // before stays done: if the second of three handles has no pool, the first request has been
    // handled, the third is left alone, and the message names slot 1. The exception must be null
    // on entry, or no request is handled.
    for (int32_t i = 0; i < count && !*exception; ++i)
        if (requests[i].pool)
            function(requests[i], i);
        else
            *exception = CreateNullReferenceExceptionFormat("Invalid handle passes at array slot %i", i);
}

void UpdateStates(const RequestHandlePayload* requests, const uint32_t* states, int32_t count,
                  std::shared_ptr<TextureStackCompletions>* completions, ScriptingExceptionPtr* exception)
{
    // Each request has its own status at the same index, so one call can complete some requests
    // and drop others.
    ForEachRequest(requests, states, "invalid status array", count, exception,
                   [&](const RequestHandlePayload& request, int32_t i)
                   { ProceduralRequestPool::UpdateRequestState(request, states[i], completions, exception); });
}

int32_t PopRequests(TextureStackHandle handle, RequestHandlePayload* requests, int32_t capacity,
                    ScriptingExceptionPtr* exception)
{
    VirtualTexturingManager* const manager = GetVirtualTexturingManager();
    return manager ? manager->PopRequests(handle, requests, capacity, exception) : 0;
}

void GetRequestParameters(const RequestHandlePayload* requests, void* parameters, int32_t count,
                          ScriptingExceptionPtr* exception)
{
    ForEachRequest(requests, parameters, "invalid parameter array", count, exception,
                   [&](const RequestHandlePayload& request, int32_t i)
                   { ProceduralRequestPool::GetRequestParameters(request, parameters, i, exception); });
}

void UpdateRequestStateWithCommandBuffer(const RequestHandlePayload* requests, const uint32_t* states, int32_t count,
                                         Held<RenderingCommandBuffer> buffer, ScriptingExceptionPtr* exception)
{
    // A missing command buffer becomes a null list. UpdateRequestState raises an exception for
    // that only when it completes a tile of the graphics device; other requests go through without
    // a buffer.
    UpdateStates(requests, states, count, buffer ? &buffer->GetTextureStackCompletions() : nullptr, exception);
}

void BindRequests()
{
    BindInternalCall<&PopRequests>(BINDING "PopRequests");
    BindInternalCall<&GetRequestParameters>(BINDING "GetRequestParameters");
    // There is no command buffer here, so scripts can drop requests of the graphics device this
    // way but not complete them.
    BindInternalCall(BINDING "UpdateRequestState", [](const RequestHandlePayload* requests, const uint32_t* states,
                                                      int32_t count, ScriptingExceptionPtr* exception)
                     { UpdateStates(requests, states, count, nullptr, exception); });
    BindInternalCall<&UpdateRequestStateWithCommandBuffer>(BINDING "UpdateRequestStateWithCommandBuffer");
}

/// Binds a stack's textures. Nothing happens for an invalid handle.
void Bind(TextureStackHandle handle, ShaderPropertySheet& sheet, core::string_ref name)
{
    TextureStackBindingParams params;
    VirtualTexturingManager* const manager = GetVirtualTexturingManager();
    // The parameters are used only if the manager knows the handle. They also tell how many layers
    // the stack has, which TextureStackInfo needs along with the name.
    if (manager && manager->GetShaderParametersHandle(handle, params))
        TextureStackInfo(name, uint32_t(params.layerCount)).BindToSheet(sheet, params);
}

void BindToMaterial(TextureStackHandle handle, Required<Material, "material"> material, const core::string& name)
{
    // This has to come first, because the next line dereferences the property sheet.
    material->GetProperties(); // has the properties built
    Bind(handle, *material->GetWritableSharedData().properties, name);
}

void BindTargets()
{
    BindInternalCall(BINDING "BindToMaterialPropertyBlock",
                     [](TextureStackHandle handle, Required<ShaderPropertySheet, "material"> block,
                        const core::string& name) { Bind(handle, block, name); });
    BindInternalCall<&BindToMaterial>(BINDING "BindToMaterial");
    BindInternalCall(BINDING "BindGlobally", [](TextureStackHandle handle, const core::string& name)
                     { Bind(handle, GetGlobalShaderProperties().sheet, name); });
}

// The operation is a template argument so that each one becomes a function of its own with the
// same parameters, which can be bound directly to a script method.
template <TileStreamer::RegionOperation kOperation>
void UpdateRegion(TextureStackHandle handle, const Rectf& region, int32_t mip, int32_t mipCount,
                  ScriptingExceptionPtr* exception)
{
    // Unlike the other calls, this one passes the exception along when it asks for the manager.
    if (VirtualTexturingManager* const manager = GetEnabledVirtualTexturing(exception))
        manager->UpdateRegion(handle, region, mip, mipCount, kOperation, exception);
}

const RenderTexture* FindTexture(const GPUTextureStackRequestParameters::Layer& layer)
{
    // The layer has just the number of its texture, so the object is looked up on each call. Zero,
    // a number without an object and an object of another type all give null.
    const Object* const object = layer.instanceID ? Object::IDToPointer(layer.instanceID) : nullptr;
    return object && object->Is<RenderTexture>() ? static_cast<const RenderTexture*>(object) : nullptr;
}
} // namespace

static void Destroy(TextureStackHandle handle)
{
    if (VirtualTexturingManager* const manager = GetVirtualTexturingManager())
        manager->ReleaseTextureStackHandle(handle);
}

static int32_t GetWidth(const GPUTextureStackRequestParameters::Layer& layer)
{
    // A layer without a render texture has width 0, and no exception is raised; GetHeight does the
    // same.
    const RenderTexture* const texture = FindTexture(layer);
    return texture ? texture->GetDataWidth() : 0;
}

static int32_t GetHeight(const GPUTextureStackRequestParameters::Layer& layer)
{
    const RenderTexture* const texture = FindTexture(layer);
    return texture ? texture->GetDataHeight() : 0;
}

void BindProceduralStacks()
{
    BindInternalCall<&Create>(BINDING "Create_Injected");
    BindInternalCall<&Destroy>(BINDING "Destroy");
    BindRequests();
    BindTargets();
    // The three region methods share one template and differ only in the operation they pass to
    // the manager.
    BindInternalCall<&UpdateRegion<TileStreamer::kRegionStream>>(BINDING "RequestRegion_Injected");
    BindInternalCall<&UpdateRegion<TileStreamer::kRegionInvalidate>>(BINDING "InvalidateRegion_Injected");
    BindInternalCall<&UpdateRegion<TileStreamer::kRegionEvict>>(BINDING "EvictRegion_Injected");
    BindInternalCall<&GetWidth>(LAYER "GetWidth_Injected");
    BindInternalCall<&GetHeight>(LAYER "GetHeight_Injected");
}
