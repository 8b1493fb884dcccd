/*
 * Connects the scripts' calls on render contexts, culling results and render passes with the
 * native objects that carry them out. A static object at the end hands over one function that
 * binds the calls in groups. Most bound functions only adapt their arguments, such as turning a
 * pointer and a count into a span, and pass them on. Scripts may hold on to a context or culling
 * results after these have gone, so handles are checked for contexts and looked up again for
 * results before use.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Modules/UIRenderingInterface.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"

// Both prefixes end in the colons, so a literal written after them joins into one full name when
// compiled. The names have to match those on the script side to the letter.
#define CONTEXT "QuarnEngine.Rendering.ScriptableRenderContext::"
#define CULLING_RESULTS "QuarnEngine.Rendering.CullingResults::"

namespace
{
/// The scripts' reference to a context. They may keep it for longer than the context lives.
struct ContextHandle
{
    // Makes the exception and returns it instead of throwing; null means that the context can be
    // used.
    ScriptingExceptionPtr CheckForScript() const
    {
        return ScriptableRenderContext::IsAlive(context)
                   ? nullptr
                   : CreateInvalidOperationException("The ScriptableRenderContext is not valid any more.");
    }
    // Doesn't check anything, so CheckForScript has to have returned null before a call goes
    // through here.
    ScriptableRenderContext* operator->() const { return context; }

    // Not owned, and possibly left over from a context that has ended. Ask IsAlive before
    // following it.
    ScriptableRenderContext* context;
};
using Context = const ContextHandle&;
using CameraArgument = Required<Camera>;

// What Cull gives to the scripts. The tables are reached through the results, so neither pointer
// is of use once the results have gone.
struct CullingResultsHandle
{
    const ScriptableCullResults* results;
    const ScriptableCullResults::Tables* tables;
};

/// Returns null when it has gone.
ScriptableCullResults* FindResults(void* results)
{
    // The cast only gives the pointer its type back. It isn't followed here, as it may be stale;
    // the context is asked whether it knows it.
    return ScriptableRenderContext::FindCullResults(static_cast<ScriptableCullResults*>(results));
}

// Fills in how a camera sorts transparent objects. The settings are reset first, so without a
// camera the caller gets the defaults and not what was there before.
void InitializeSortSettings(Camera* camera, RendererSortSettings& settings)
{
    settings = {};
    if (!camera)
        return;
    // Axis and mode have to come from the same side: both from the graphics settings, or both from
    // the camera.
    const bool isImplicit = camera->m_ImplicitTransparencySortSettings;
    const GraphicsSettings& graphics = GetGraphicsSettings();
    settings.worldToCamera = camera->GetWorldToCameraMatrix();
    settings.cameraPosition = camera->GetPosition();
    settings.axis = isImplicit ? graphics.m_TransparencySortAxis : camera->m_TransparencySortAxis;
    const int32_t mode = isImplicit ? graphics.m_TransparencySortMode : camera->m_TransparencySortMode;
    // Mode 0 leaves the choice to the projection: 0 for a perspective camera and 1 for an
    // orthographic one. Other modes move down by one, so 1 becomes metric 0 and 3 becomes metric
    // 2. PreparedRendererList::GetDistance adds the step again.
    settings.distanceMetric = RendererSortSettings::DistanceMetric(mode != 0 ? mode - 1 : camera->m_Orthographic);
}

// Gathers the loose arguments of a call into one description. It only borrows the tag values and
// state blocks, so it must not be kept after the call that brought them. The cull results in it
// are null if the handle no longer finds any.
RendererListDescription Describe(void* results, const RendererDrawingSettings& drawing,
                                 const RendererFilterSettings& filter, int32_t tag, bool isPassTag,
                                 const int32_t* tagValues, const RenderStateBlock* stateBlocks, int32_t stateCount)
{
    // Values and blocks count only as pairs. If either array is missing, or the count is negative,
    // there are none: 3 with null blocks gives 0.
    const size_t count = tagValues && stateBlocks ? size_t(std::max(stateCount, 0)) : 0;
    // The fields are filled by position, so this order has to follow the declaration of the
    // description.
    return {FindResults(results), drawing, filter, tag, isPassTag, {tagValues, count}, stateBlocks};
}

void DrawRenderers(Context self, void* results, const RendererDrawingSettings& drawing,
                   const RendererFilterSettings& filter, const int32_t& tag, bool isPassTag, const int32_t* tagValues,
                   const RenderStateBlock* blocks, int32_t count)
{
    self->DrawRenderers(Describe(results, drawing, filter, tag, isPassTag, tagValues, blocks, count));
}

RendererList CreateRendererList(Context self, void* results, const RendererDrawingSettings& drawing,
                                const RendererFilterSettings& filter, const int32_t& tag, bool isPassTag,
                                const int32_t* tagValues, const RenderStateBlock* blocks, int32_t count)
{
    // Takes the same arguments as DrawRenderers, but the script gets a list that it can draw
    // later. That list outlives the arrays behind the description, so what it needs of them has to
    // be copied during this call.
    return self->CreateRendererList(Describe(results, drawing, filter, tag, isPassTag, tagValues, blocks, count));
}

RendererList CreateSkyboxRendererList(Context self, CameraArgument camera,
                                      ScriptableRenderContext::SkyboxSettings::Matrices mode, const Matrix4x4f& a,
                                      const Matrix4x4f& b, const Matrix4x4f& c, const Matrix4x4f& d)
{
    // The camera goes in as an instance ID and not as a pointer, because it could be destroyed
    // before the list is drawn.
    return self->CreateSkyboxRendererList({camera->GetInstanceID(), mode, {a, b, c, d}});
}

void PrepareRendererListsAsync(Context self, ListResults<RendererList, "rendererLists"> lists)
{
    // Lists of renderers are prepared already, from when they were made.
    const std::span<const RendererList> elements = lists.GetElements();
    // A list of the wrong type is reported with its index and the loop goes on, so one call can
    // report several.
    for (size_t i = 0; i < elements.size(); ++i)
        if (elements[i].type != kRendererListRenderers)
            LogError("Trying to async prepare a RendererList of type %s (index %d). This is only "
                     "valid for RendererList of type `Renderers`",
                     GetRendererListTypeName(elements[i].type), int32_t(i));
}

// Longer functions are bound by name, and calls that merely pass their arguments on are written as
// lambdas in place.
void BindLists()
{
    BindInternalCall<&DrawRenderers>(CONTEXT "DrawRenderers_Internal_Injected");
    BindInternalCall<&CreateRendererList>(CONTEXT "CreateRendererList_Internal_Injected");
    BindInternalCall(CONTEXT "DrawShadows_Internal_Injected",
                     [](Context self, const ShadowDrawingSettings& settings) { self->DrawShadows(settings); });
    BindInternalCall(CONTEXT "CreateShadowRendererList_Internal_Injected",
                     [](Context self, const ShadowDrawingSettings& settings)
                     { return self->CreateShadowRendererList(settings); });
    BindInternalCall<&CreateSkyboxRendererList>(CONTEXT "CreateSkyboxRendererList_Internal_Injected");
    BindInternalCall<&PrepareRendererListsAsync>(CONTEXT "PrepareRendererListsAsync_Internal_Injected");
    BindInternalCall(CONTEXT "QueryRendererListStatus_Internal_Injected",
                     [](Context self, const RendererList& list) { return self->QueryStatus(list); });
    // Asks about the list alone, so a script can call this without having a context.
    BindInternalCall("QuarnEngine.Rendering.RendererList::get_isValid_Injected",
                     [](const RendererList& self) { return ScriptableRenderContext::IsValid(self); });
}

using Buffer = Held<RenderingCommandBuffer>;

void Cull(const ScriptableCullingParameters& parameters, Context self, CullingResultsHandle& out)
{
    // If culling gives no results, the handle keeps what the caller put in it, so a script has to
    // set it up beforehand.
    if (const ScriptableCullResults* results = self->Cull(parameters))
        out = {results, &results->GetTables()};
}

void GetCameras(Context self, ScriptingObjectPtr type, ScriptingObjectPtr list)
{
    // The script makes the list and this only fills it. Without one there is nowhere to put the
    // cameras, which is logged just once, since such a call is likely to come again in each frame.
    if (list)
        ListResults<Camera, "resultList">{list}.Fill(self->GetCameras());
    else
        LogStringOnce("Can't get cameras with uninitialized list", kWarning);
}

void ExecuteBuffer(Context self, Buffer buffer)
{
    // A missing buffer is passed over in silence. Without a queue argument, the commands go to the
    // graphics queue.
    if (buffer)
        self->ExecuteCommandBuffer(*buffer, kGraphicsQueue);
}

void ExecuteBufferAsync(Context self, Buffer buffer, uint32_t queue)
{
    // Differs from ExecuteBuffer only in that the caller picks the queue, which is handed on as it
    // is.
    if (buffer)
        self->ExecuteCommandBuffer(*buffer, queue);
}

void SetupCameraProperties(Context self, CameraArgument camera, bool isStereo, StereoEye eye)
{
    // The eye matters only in stereo; otherwise it is ignored, whatever its value.
    if (isStereo)
        self->SetupStereoCameraProperties(*camera, eye);
    else
        self->SetupCameraProperties(*camera);
}

// Takes a plain pointer, unlike the calls with a CameraArgument, because a null camera is allowed
// here and does nothing. The same goes for a missing UI interface.
void EmitGeometryForCamera(Camera* camera)
{
    UIRenderingInterface* const canvases = GetUIRenderingInterface();
    if (camera && canvases)
        canvases->EmitGeometryForCamera(*camera);
}

void BindContext()
{
    BindInternalCall<&Cull>(CONTEXT "Internal_Cull_Injected");
    BindInternalCall<&GetCameras>(CONTEXT "GetCameras_Internal_Injected");
    // Bound without a context argument, since the settings depend only on the camera and the
    // graphics settings.
    BindInternalCall<&InitializeSortSettings>(CONTEXT "InitializeSortSettings");

    BindInternalCall<&ExecuteBuffer>(CONTEXT "ExecuteCommandBuffer_Internal_Injected");
    BindInternalCall<&ExecuteBufferAsync>(CONTEXT "ExecuteCommandBufferAsync_Internal_Injected");

    BindInternalCall<&SetupCameraProperties>(CONTEXT "SetupCameraProperties_Internal_Injected");
    BindInternalCall(CONTEXT "StereoEndRender_Internal_Injected",
                     [](Context self, CameraArgument camera, StereoEye eye, bool isLastPass)
                     { self->EndStereoRender(*camera, eye, isLastPass); });
    BindInternalCall(CONTEXT "StartMultiEye_Internal_Injected",
                     [](Context self, CameraArgument camera, StereoEye eye) { self->StartMultiEye(*camera, eye); });
    BindInternalCall(CONTEXT "StopMultiEye_Internal_Injected",
                     [](Context self, CameraArgument camera) { self->StopMultiEye(*camera); });
    BindInternalCall(CONTEXT "DrawSkybox_Internal_Injected",
                     [](Context self, CameraArgument camera) { self->DrawSkybox(*camera); });
    BindInternalCall(CONTEXT "DrawUIOverlay_Internal_Injected",
                     [](Context self, CameraArgument camera) { self->DrawUIOverlay(*camera); });
    BindInternalCall(CONTEXT "InvokeOnRenderObjectCallback_Internal_Injected",
                     [](Context self) { self->InvokeOnRenderObject(); });
    // Gizmos are for people who make games.
    BindInternalCall(CONTEXT "DrawGizmos_Internal_Injected",
                     [](Context self, CameraArgument camera, int32_t subset) {});
    // Bound with an empty body like the call above, so that scripts can make it and simply nothing
    // is drawn.
    BindInternalCall(CONTEXT "DrawWireOverlay_Impl_Injected", [](Context self, CameraArgument camera) {});
    BindInternalCall<&EmitGeometryForCamera>(CONTEXT "EmitGeometryForCamera");
    BindInternalCall(CONTEXT "Submit_Internal_Injected", [](Context self) { self->Submit(); });
}

// --- Passes: these calls get the context itself. ---

dynamic_array<uint32_t> GetIndices(const uint32_t* indices, int32_t count)
{
    dynamic_array<uint32_t> result;
    // Null, 0 and negative counts all give an empty array. The indices are copied, so the sub-pass
    // doesn't depend on the caller's memory.
    if (indices && count > 0)
        result.assign(indices, indices + count);
    return result;
}

void BeginRenderPass(ScriptableRenderContext* self, int32_t width, int32_t height, int32_t volumeDepth, int32_t samples,
                     const ScriptableRenderPass::Attachment* attachments, int32_t count, int32_t depthAttachment)
{
    // These calls have a bare pointer and no handle that could give the script an exception, so
    // they test the context themselves and do nothing if it has gone. A null array or a negative
    // count becomes an empty span, while the index of the depth attachment is passed on as it is.
    if (ScriptableRenderContext::IsAlive(self))
        self->BeginRenderPass({width, height, volumeDepth, samples},
                              {attachments, attachments ? size_t(std::max(count, 0)) : 0}, depthAttachment);
}

void BeginSubPass(ScriptableRenderContext* self, const uint32_t* colors, int32_t colorCount, const uint32_t* inputs,
                  int32_t inputCount, bool isDepthReadOnly, bool isStencilReadOnly)
{
    // Either list may be empty, for instance when a sub-pass only writes depth. Colours and inputs
    // are indices, not the attachments themselves.
    if (ScriptableRenderContext::IsAlive(self))
        self->BeginSubPass({.colors = GetIndices(colors, colorCount),
                            .inputs = GetIndices(inputs, inputCount),
                            .isDepthReadOnly = isDepthReadOnly,
                            .isStencilReadOnly = isStencilReadOnly});
}

void EndRenderPass(ScriptableRenderContext* self)
{
    if (ScriptableRenderContext::IsAlive(self))
        self->EndRenderPass();
}

void BindPasses()
{
    BindInternalCall<&BeginRenderPass>(CONTEXT "BeginRenderPass_Internal");
    BindInternalCall<&BeginSubPass>(CONTEXT "BeginSubPass_Internal");
    BindInternalCall(CONTEXT "EndSubPass_Internal", [](ScriptableRenderContext* self) {}); // the next one begins
    BindInternalCall<&EndRenderPass>(CONTEXT "EndRenderPass_Internal");
    // Unlike its neighbours this takes the handle, as it has to answer the script and can't just
    // do nothing.
    BindInternalCall(CONTEXT "SubmitForRenderPassValidation_Internal_Injected",
                     [](Context self) { return self->AreRenderPassesValid(); });
}

/// A call that answers with nothing when the results have gone.
template <class Function>
void BindForResults(const char* name, Function)
{
    // Takes the signature apart to build the bound one: the pointer to the call operator gives the
    // result and argument types, and the first parameter becomes an untyped handle. A function
    // from (Results&, int32_t) to bool is bound as one from (void*, int32_t) to bool. This works
    // only for lambdas that have no auto parameters and aren't mutable.
    []<class Result, class... A>(const char* callName, Result (Function::*)(ScriptableCullResults&, A...) const)
    {
        BindInternalCall(callName,
                         [](void* handle, A... arguments) -> Result
                         {
                             // Looked up in each call, because the results may have gone since the
                             // script's last one.
                             ScriptableCullResults* const results = FindResults(handle);
                             // Makes a new Function from its type alone, which is possible only
                             // for lambdas without captures. Result() gives 0 or false, and is
                             // valid for void as well. When the results have gone, reference
                             // arguments stay as the caller passed them.
                             return results ? Function()(*results, arguments...) : Result();
                         });
    }(name, &Function::operator());
}

// Binds the calls on culling results. Each lambda must name Results& as its first parameter and
// capture nothing, or BindForResults won't compile.
void BindResults()
{
    using Results = ScriptableCullResults;
    BindForResults(CULLING_RESULTS "GetLightIndexCount", [](Results& self) { return self.GetLightIndexCount(); });
    BindForResults(CULLING_RESULTS "GetReflectionProbeIndexCount",
                   [](Results& self) { return self.GetProbeIndexCount(); });
    // Two script names share one function, since both kinds of buffer arrive as a GraphicsBuffer.
    for (const char* name : {CULLING_RESULTS "FillLightAndReflectionProbeIndices",
                             CULLING_RESULTS "FillLightAndReflectionProbeIndicesGraphicsBuffer"})
        BindForResults(name, [](Results& self, Held<GraphicsBuffer> buffer) { self.FillIndices(buffer); });
    // A script asks for the size first and makes its array to fit, because the calls that fill a
    // map get no length.
    BindForResults(CULLING_RESULTS "GetLightIndexMapSize",
                   [](Results& self) { return int32_t(self.GetLightIndexMap().size()); });
    BindForResults(CULLING_RESULTS "GetReflectionProbeIndexMapSize",
                   [](Results& self) { return int32_t(self.GetProbeIndexMap().size()); });
    // Copies the whole map without knowing how much room there is, so the array must hold at least
    // as many entries as GetLightIndexMapSize says.
    BindForResults(CULLING_RESULTS "FillLightIndexMap",
                   [](Results& self, int32_t* map) { std::ranges::copy(self.GetLightIndexMap(), map); });
    BindForResults(CULLING_RESULTS "FillReflectionProbeIndexMap",
                   [](Results& self, int32_t* map) { std::ranges::copy(self.GetProbeIndexMap(), map); });
    // No count comes with the pointer, so the script's array has to cover the whole map.
    BindForResults(CULLING_RESULTS "SetLightIndexMap",
                   [](Results& self, const int32_t* map) { self.SetLightIndexMap(map); });
    BindForResults(CULLING_RESULTS "SetReflectionProbeIndexMap",
                   [](Results& self, const int32_t* map) { self.SetProbeIndexMap(map); });

    // The bounds come back through the reference. They are worth reading only if the answer says
    // so.
    BindForResults(CULLING_RESULTS "GetShadowCasterBounds", [](Results& self, int32_t light, AABB& bounds)
                   { return self.GetShadowCasterBounds(light, bounds); });
    // Spreads one set of shadow matrices over the three references that a script passes. The three
    // calls below share it.
    const auto store =
        [](const Results::ShadowMatrices& matrices, Matrix4x4f& view, Matrix4x4f& projection, ShadowSplitData& split)
    {
        view = matrices.view;
        projection = matrices.projection;
        split = matrices.split;
    };
    // Being static, this can be used in the lambdas below without a capture. A captured copy would
    // keep BindForResults from making them anew from their type.
    static constexpr auto kStore = store;
    BindForResults(CULLING_RESULTS "ComputeSpotShadowMatricesAndCullingPrimitives",
                   [](Results& self, int32_t light, Matrix4x4f& view, Matrix4x4f& projection, ShadowSplitData& split)
                   {
                       Results::ShadowMatrices matrices;
                       const bool isFound = self.GetSpotShadowMatrices(light, matrices);
                       // The outputs are written even when nothing was found, so the script has to
                       // look at the answer before it uses them.
                       kStore(matrices, view, projection, split);
                       return isFound;
                   });
    BindForResults(CULLING_RESULTS "ComputePointShadowMatricesAndCullingPrimitives",
                   [](Results& self, int32_t light, int32_t face, float fieldOfViewBias, Matrix4x4f& view,
                      Matrix4x4f& projection, ShadowSplitData& split)
                   {
                       // The same steps as for a spot light, but for one face of the cube, so a
                       // script calls this once for each face it draws.
                       Results::ShadowMatrices matrices;
                       const bool isFound = self.GetPointShadowMatrices(light, face, fieldOfViewBias, matrices);
                       kStore(matrices, view, projection, split);
                       return isFound;
                   });
    BindForResults(
        CULLING_RESULTS "ComputeDirectionalShadowMatricesAndCullingPrimitives_Injected",
        [](Results& self, int32_t light, int32_t index, int32_t count, const Vector3f& ends, int32_t resolution,
           float nearPlaneOffset, Matrix4x4f& view, Matrix4x4f& projection, ShadowSplitData& split)
        {
            Results::ShadowMatrices matrices;
            // The cascade's values are filled in by position. Index and count have the same type,
            // so swapping them would compile and yet pick the wrong cascade.
            const bool isFound =
                self.GetDirectionalShadowMatrices(light, {index, count, ends, resolution, nearPlaneOffset}, matrices);
            kStore(matrices, view, projection, split);
            return isFound;
        });
}

// Built during static initialization, with the function that does the binding. A new group of
// calls has to be added here, or scripts won't find them.
const CoreInternalCalls s_Calls(
    []
    {
        BindContext();
        BindLists();
        BindPasses();
        BindResults();
        // Belongs to the camera and needs no context, as a script gets its culling parameters
        // before it calls Cull. Note the order: the script passes the stereo flag second, the
        // native function takes it last.
        BindInternalCall("QuarnEngine.Camera::GetCullingParameters_Internal",
                         [](Camera& camera, bool isStereoAware, ScriptableCullingParameters& parameters)
                         { return GetScriptableCullingParameters(camera, parameters, isStereoAware); });
    });
} // namespace
