/*
 * Turns the draw calls of scripts into intermediate renderers that are added for a camera, or into
 * draws on the device at once. A queued call first builds a RenderParams, from single arguments
 * with MakeParams or from a script's record with ScriptingRenderParams::Get, then creates a
 * renderer and passes both to AddToFrame. An immediate call builds no renderer and relies on the
 * pass that material.SetPass left behind, which IsPassSet checks before anything is drawn. The
 * object s_DrawCalls at the end hands over the function that binds all of them by name, so a
 * parameter list here has to match the managed method it is bound to.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/ProceduralIntermediateRenderers.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Shaders/ImmediatePass.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

// Joined with the literal that follows it at compile time, so it works only directly before a
// string literal, not before a variable.
#define GRAPHICS "QuarnEngine.Graphics::"

// Draws of scripts without a renderer: with the next frame, like everything in the scene, or at once.

namespace
{
// A null holder gives a null pointer without being read. The caller has to name the right T,
// because nothing here compares it with the object.
template <class T>
T* GetHeld(ScriptingObjectPtr holder)
{
    return holder ? GetScriptingObjectData<T*>(holder) : nullptr;
}

/// The block may be null.
ShaderPropertySheet* WithTextures(ShaderPropertySheet* properties)
{
    // The block is changed in place and the same pointer comes back, so the call can stand inside
    // an assignment or an argument list.
    if (properties)
        RestoreUnloadedTextures(*properties);
    return properties;
}

// A null renderer is dropped, so callers can hand over the result of a Create function without
// looking at it first.
void AddToFrame(IntermediateRenderer* renderer, const RenderParams& params)
{
    if (renderer)
        AddIntermediateRenderer(renderer, params.camera);
}

// --- With the next frame ---

/// Gathers the parameters that the older calls pass one by one, in this order everywhere.
RenderParams MakeParams(const Material* material, ShaderPropertySheet* properties, int32_t shadowCastingMode,
                        bool receivesShadows, int32_t layer, const Camera* camera,
                        int32_t lightProbeUsage = kLightProbesOff, const Object* proxyVolume = nullptr)
{
    // Fields that are not set below keep the defaults of RenderParams. Callers add worldBounds or
    // probeAnchor themselves, which is why many of them hold a copy that is not const.
    RenderParams params;
    // Material, camera and proxy volume are kept as instance IDs and not as pointers, so the
    // parameters hold no address of an object that may be destroyed before the frame is drawn.
    params.material = Object::PointerToID(material);
    params.layer = uint32_t(layer);
    params.camera = Object::PointerToID(camera);
    params.properties = WithTextures(properties);
    params.shadowCastingMode = uint32_t(shadowCastingMode);
    params.receivesShadows = receivesShadows;
    params.lightProbeUsage = uint32_t(lightProbeUsage);
    params.lightProbeProxyVolume = Object::PointerToID(proxyVolume);
    return params;
}

// The only queued mesh draw that takes a plain Mesh pointer. A null mesh therefore needs its own
// test, and the call then ends silently, before any texture of the block is restored.
void DrawMesh(Mesh* mesh, int32_t subMesh, const Matrix4x4f& matrix, Material* material, int32_t layer, Camera* camera,
              Held<ShaderPropertySheet> properties, int32_t shadowCastingMode, bool receivesShadows,
              Transform* probeAnchor, int32_t lightProbeUsage, Object* proxyVolume)
{
    if (!mesh)
        return;
    RenderParams params = MakeParams(material, properties, shadowCastingMode, receivesShadows, layer, camera,
                                     lightProbeUsage, proxyVolume);
    // MakeParams has no parameter for the anchor, so it has to be set before the renderer is
    // constructed from these parameters.
    params.probeAnchor = Object::PointerToID(probeAnchor);
    AddToFrame(new MeshIntermediateRenderer(params, *mesh, subMesh, matrix), params);
}

void DrawMeshInstanced(Required<Mesh> mesh, int32_t subMesh, Required<Material> material,
                       std::span<const Matrix4x4f> matrices, int32_t count, Held<ShaderPropertySheet> properties,
                       int32_t shadowCastingMode, bool receivesShadows, int32_t layer, Camera* camera,
                       int32_t lightProbeUsage, Object* proxyVolume)
{
    const RenderParams params = MakeParams(&*material, properties, shadowCastingMode, receivesShadows, layer, camera,
                                           lightProbeUsage, proxyVolume);
    // The elements are bare matrices, so no stride or offsets are given and those fields keep
    // their defaults. RenderMeshInstanced fills them from the script's layout instead.
    const InstanceColumns columns = {.data = matrices.data(), .samplesLightProbes = true};
    // A negative count has to become 0 before the cast, since -3 as a size_t would be huge and the
    // minimum would then pick the whole span. With 10 matrices, a count of 25 draws 10, a count of
    // 4 draws 4 and a count of -3 draws none.
    const size_t drawn = std::min(matrices.size(), size_t(std::max(count, 0)));
    AddToFrame(InstancedMeshIntermediateRenderer::Create(params, *mesh, uint32_t(subMesh), columns, uint32_t(drawn)),
               params);
}

void DrawMeshInstancedProcedural(Required<Mesh> mesh, int32_t subMesh, Required<Material> material, const AABB& bounds,
                                 int32_t count, Held<ShaderPropertySheet> properties, int32_t shadowCastingMode,
                                 bool receivesShadows, int32_t layer, Camera* camera, int32_t lightProbeUsage,
                                 Object* proxyVolume)
{
    RenderParams params = MakeParams(&*material, properties, shadowCastingMode, receivesShadows, layer, camera,
                                     lightProbeUsage, proxyVolume);
    // The call brings no matrices from which the place of the instances could be worked out, so
    // the script has to give the bounds of all of them together.
    params.worldBounds = bounds;
    // Tested while still signed: -1 cast to uint32_t would ask for 4294967295 instances.
    if (count > 0)
        AddToFrame(
            InstancedProceduralMeshIntermediateRenderer::Create(params, *mesh, uint32_t(subMesh), uint32_t(count)),
            params);
}

void DrawMeshInstancedIndirect(Required<Mesh> mesh, int32_t subMesh, Required<Material> material, const AABB& bounds,
                               Held<GraphicsBuffer> arguments, int32_t argumentsOffset,
                               Held<ShaderPropertySheet> properties, int32_t shadowCastingMode, bool receivesShadows,
                               int32_t layer, Camera* camera, int32_t lightProbeUsage, Object* proxyVolume)
{
    // There is no instance count to test as in the procedural variant, because an indirect draw
    // reads its counts from the arguments buffer.
    RenderParams params = MakeParams(&*material, properties, shadowCastingMode, receivesShadows, layer, camera,
                                     lightProbeUsage, proxyVolume);
    params.worldBounds = bounds;
    // The offset counts bytes from the start of the buffer, as Commands::offset does in
    // RenderMeshIndirect. First command and command count are left to the defaults of Create.
    AddToFrame(IndirectMeshIntermediateRenderer::Create(params, *mesh, uint32_t(subMesh), GetBufferID(arguments),
                                                        uint32_t(argumentsOffset)),
               params);
}

ProceduralDraw MakeDraw(GfxPrimitiveType topology, const GraphicsBuffer* indexBuffer, int32_t count,
                        int32_t instanceCount, int32_t firstIndex = 0)
{
    // The values are filled by position, and the first index stands before the instance count here
    // although it comes after it in the parameters. Negative numbers become 0, so a count of -5
    // draws nothing instead of wrapping round. The count means indices if there is an index buffer
    // and vertices if not; the stride tells how wide one index is.
    return {topology,
            GetBufferID(indexBuffer),
            uint32_t(std::max(count, 0)),
            uint32_t(std::max(firstIndex, 0)),
            uint32_t(std::max(instanceCount, 0)),
            indexBuffer ? uint32_t(indexBuffer->GetStride()) : 0};
}

void DrawProcedural(Material* material, const AABB& bounds, GfxPrimitiveType topology, int32_t vertexCount,
                    int32_t instanceCount, Camera* camera, Held<ShaderPropertySheet> properties,
                    int32_t shadowCastingMode, bool receivesShadows, int32_t layer)
{
    RenderParams params = MakeParams(material, properties, shadowCastingMode, receivesShadows, layer, camera);
    params.worldBounds = bounds;
    // Without an index buffer the vertices are taken in order. A count of 0 is not filtered out
    // here: the renderer is still added, with an empty draw.
    AddToFrame(new ProceduralIntermediateRenderer(params, MakeDraw(topology, nullptr, vertexCount, instanceCount)),
               params);
}

void DrawProceduralIndexed(Material* material, const AABB& bounds, GfxPrimitiveType topology,
                           Held<GraphicsBuffer> indexBuffer, int32_t indexCount, int32_t instanceCount, Camera* camera,
                           Held<ShaderPropertySheet> properties, int32_t shadowCastingMode, bool receivesShadows,
                           int32_t layer)
{
    RenderParams params = MakeParams(material, properties, shadowCastingMode, receivesShadows, layer, camera);
    params.worldBounds = bounds;
    // Elsewhere kNoGfxBufferID marks a draw without indices. Without this test a missing index
    // buffer would turn the call into such a draw, with indexCount taken as a number of vertices.
    if (GetBufferID(indexBuffer) != kNoGfxBufferID)
        AddToFrame(
            new ProceduralIntermediateRenderer(params, MakeDraw(topology, indexBuffer, indexCount, instanceCount)),
            params);
}

void DrawProceduralIndexedIndirect(Material* material, const AABB& bounds, GfxPrimitiveType topology,
                                   Held<GraphicsBuffer> indexBuffer, Held<GraphicsBuffer> arguments,
                                   int32_t argumentsOffset, Camera* camera, Held<ShaderPropertySheet> properties,
                                   int32_t shadowCastingMode, bool receivesShadows, int32_t layer)
{
    RenderParams params = MakeParams(material, properties, shadowCastingMode, receivesShadows, layer, camera);
    params.worldBounds = bounds;
    const ProceduralIndirectDraw draw = {topology, GetBufferID(indexBuffer), GetBufferID(arguments),
                                         uint32_t(argumentsOffset)};
    // Only the arguments are required. The index buffer must not be tested here, since
    // DrawProceduralIndirect comes through this function without one.
    if (draw.arguments != kNoGfxBufferID)
        AddToFrame(new ProceduralIndirectIntermediateRenderer(params, draw), params);
}

void DrawProceduralIndirect(Material* material, const AABB& bounds, GfxPrimitiveType topology,
                            Held<GraphicsBuffer> arguments, int32_t argumentsOffset, Camera* camera,
                            Held<ShaderPropertySheet> properties, int32_t shadowCastingMode, bool receivesShadows,
                            int32_t layer)
{
    // The empty holder in place of the index buffer makes this a draw without indices; everything
    // else is shared with the indexed variant.
    DrawProceduralIndexedIndirect(material, bounds, topology, {}, arguments, argumentsOffset, camera, properties,
                                  shadowCastingMode, receivesShadows, layer);
}

void BindQueuedDraws()
{
    BindInternalCall<&DrawMesh>(GRAPHICS "Internal_DrawMesh_Injected");
    BindInternalCall<&DrawMeshInstanced>(GRAPHICS "Internal_DrawMeshInstanced");
    BindInternalCall<&DrawMeshInstancedProcedural>(GRAPHICS "Internal_DrawMeshInstancedProcedural_Injected");
    BindInternalCall<&DrawMeshInstancedIndirect>(GRAPHICS "Internal_DrawMeshInstancedIndirect_Injected");
    // The name with GraphicsBuffer in it leads to the same function as the one before, because
    // both calls pass a holder that is read as a GraphicsBuffer. The indirect procedural draws
    // below are bound in such pairs too.
    BindInternalCall<&DrawMeshInstancedIndirect>(GRAPHICS "Internal_DrawMeshInstancedIndirectGraphicsBuffer_Injected");
    BindInternalCall<&DrawProcedural>(GRAPHICS "Internal_DrawProcedural_Injected");
    BindInternalCall<&DrawProceduralIndexed>(GRAPHICS "Internal_DrawProceduralIndexed_Injected");
    BindInternalCall<&DrawProceduralIndirect>(GRAPHICS "Internal_DrawProceduralIndirect_Injected");
    BindInternalCall<&DrawProceduralIndirect>(GRAPHICS "Internal_DrawProceduralIndirectGraphicsBuffer_Injected");
    BindInternalCall<&DrawProceduralIndexedIndirect>(GRAPHICS "Internal_DrawProceduralIndexedIndirect_Injected");
    BindInternalCall<&DrawProceduralIndexedIndirect>(GRAPHICS
                                                     "Internal_DrawProceduralIndexedIndirectGraphicsBuffer_Injected");
}

// --- The same, with all parameters in a record ---

struct ScriptingRenderParams
{
    // Turns the record into the parameters that renderers take, with script references resolved to
    // instance IDs. Unlike MakeParams it also sets the layer mask, priority, bounds, motion vector
    // mode and reflection probe usage. The record has no probe anchor, so that field keeps its
    // default.
    RenderParams Get() const
    {
        RenderParams params;
        params.material = GetInstanceIDFromScriptingWrapper(material);
        params.layer = uint32_t(layer);
        params.renderingLayerMask = renderingLayerMask;
        params.rendererPriority = rendererPriority;
        params.worldBounds = worldBounds;
        params.camera = GetInstanceIDFromScriptingWrapper(camera);
        params.motionVectorMode = uint32_t(motionVectorMode);
        params.reflectionProbeUsage = uint32_t(reflectionProbeUsage);
        params.properties = WithTextures(GetHeld<ShaderPropertySheet>(properties));
        params.shadowCastingMode = uint32_t(shadowCastingMode);
        // The record holds a byte and not a bool, and any value other than 0 counts as true.
        params.receivesShadows = receivesShadows != 0;
        params.lightProbeUsage = uint32_t(lightProbeUsage);
        params.lightProbeProxyVolume = GetInstanceIDFromScriptingWrapper(lightProbeProxyVolume);
        return params;
    }

    // Scripts fill this memory directly, so order and types must equal those of the managed
    // struct. With an AABB of 24 bytes and references of 8, the bounds start at 12 and end at 36,
    // and camera follows at 40 after 4 bytes of padding.
    int32_t layer;
    uint32_t renderingLayerMask;
    int32_t rendererPriority;
    AABB worldBounds;
    ScriptingObjectPtr camera;
    int32_t motionVectorMode;
    int32_t reflectionProbeUsage;
    ScriptingObjectPtr material;
    ScriptingObjectPtr properties;
    int32_t shadowCastingMode;
    // Three bytes of padding follow, so lightProbeUsage starts at 80, and four more bring the last
    // reference to 88.
    uint8_t receivesShadows;
    int32_t lightProbeUsage;
    ScriptingObjectPtr lightProbeProxyVolume;
};
// Catches a field that was added, removed or resized, but not two fields of equal size that
// changed places. It also ties the record to references of 8 bytes.
static_assert(sizeof(ScriptingRenderParams) == 96);

/// -1: the elements have no such value.
struct InstanceDataLayout
{
    int32_t stride;
    int32_t objectToWorld;
    int32_t previousObjectToWorld;
    int32_t renderingLayer;
};

void RenderMeshInstanced(const ScriptingRenderParams& given, Required<Mesh> mesh, int32_t subMesh, const void* data,
                         const InstanceDataLayout* layout, uint32_t count)
{
    // Both pointers come straight from the script. The test stands before Get, so an incomplete
    // call does not restore textures either.
    if (!data || !layout)
        return;
    const RenderParams params = given.Get();
    // Only the stride becomes unsigned. The three values after it stay signed, because -1 has a
    // meaning for them.
    const InstanceColumns columns = {
        data, uint32_t(layout->stride), layout->objectToWorld, layout->previousObjectToWorld, layout->renderingLayer,
        true};
    AddToFrame(InstancedMeshIntermediateRenderer::Create(params, *mesh, uint32_t(subMesh), columns, count), params);
}

/// The wanted commands, as far as the buffer has them.
struct Commands
{
    // Limits a script's range to whole commands that lie in the buffer. Take 100 elements of 4
    // bytes and commands of 20 bytes: 400 / 20 gives 20 commands. A wanted first of 18 with a
    // count of 5 becomes first 18, count 2 and offset 360; a wanted first of 25 becomes 20 with a
    // count of 0.
    Commands(const GraphicsBuffer& buffer, int32_t wantedFirst, int32_t wantedCount, uint32_t size)
    {
        // The division drops an incomplete command at the end of the buffer. The size must not be
        // 0.
        const int64_t available = int64_t(buffer.GetCount() * buffer.GetStride() / size);
        first = uint32_t(std::clamp<int64_t>(wantedFirst, 0, available));
        // Depends on first being limited already: available - first is then never negative, and
        // std::clamp needs an upper bound that is not below the lower one.
        count = uint32_t(std::clamp<int64_t>(wantedCount, 0, available - first));
        offset = first * size;
    }

    uint32_t first;
    uint32_t count;
    uint32_t offset;
};

void RenderMeshIndirect(const ScriptingRenderParams& given, Required<Mesh> mesh, Required<GraphicsBuffer> buffer,
                        int32_t commandCount, int32_t firstCommand)
{
    const RenderParams params = given.Get();
    // An indexed indirect command consists of five 32-bit values, 20 bytes in all. A mesh is drawn
    // with indices, so the size is fixed here, while RenderCommands has to ask for it.
    const Commands commands(*buffer, firstCommand, commandCount, 5 * sizeof(uint32_t));
    // The call has no parameter for a sub-mesh, so 0 is passed. A range that was cut down to 0
    // commands still reaches Create.
    AddToFrame(IndirectMeshIntermediateRenderer::Create(params, *mesh, 0, buffer->GetBufferID(), commands.offset,
                                                        commands.first, commands.count),
               params);
}

void RenderCommands(const ScriptingRenderParams& given, GfxPrimitiveType topology, GfxBufferID indexBuffer,
                    const GraphicsBuffer& buffer, int32_t commandCount, int32_t firstCommand)
{
    const RenderParams params = given.Get();
    // The index buffer has to be in the draw before GetCommandSize is called, because an indirect
    // command with indices has one field more than a command without.
    ProceduralIndirectDraw draw = {topology, indexBuffer, buffer.GetBufferID()};
    const Commands commands(buffer, firstCommand, commandCount, draw.GetCommandSize());
    // Offset and first command describe the same place, once in bytes and once in commands, and
    // both come from the limited range and not from the script's numbers.
    draw.argumentsOffset = commands.offset;
    draw.firstCommand = commands.first;
    draw.commandCount = commands.count;
    AddToFrame(new ProceduralIndirectIntermediateRenderer(params, draw), params);
}

void RenderMesh(const ScriptingRenderParams& given, Required<Mesh> mesh, int32_t subMesh, const Matrix4x4f& matrix,
                const Matrix4x4f* previousMatrix)
{
    const RenderParams params = given.Get();
    // Unlike DrawMesh, this call can give the matrix of the previous frame as well. The pointer is
    // passed on as it comes, null included.
    AddToFrame(new MeshIntermediateRenderer(params, *mesh, subMesh, matrix, previousMatrix), params);
}

void RenderMeshPrimitives(const ScriptingRenderParams& given, Required<Mesh> mesh, int32_t subMesh,
                          int32_t instanceCount)
{
    const RenderParams params = given.Get();
    if (instanceCount > 0)
        AddToFrame(InstancedProceduralMeshIntermediateRenderer::Create(params, *mesh, uint32_t(subMesh),
                                                                       uint32_t(instanceCount)),
                   params);
}

void RenderPrimitives(const ScriptingRenderParams& given, GfxPrimitiveType topology, int32_t vertexCount,
                      int32_t instanceCount)
{
    const RenderParams params = given.Get();
    const ProceduralDraw draw = MakeDraw(topology, nullptr, vertexCount, instanceCount);
    AddToFrame(new ProceduralIntermediateRenderer(params, draw), params);
}

void RenderPrimitivesIndexed(const ScriptingRenderParams& given, GfxPrimitiveType topology,
                             Required<GraphicsBuffer> indexBuffer, int32_t indexCount, int32_t startIndex,
                             int32_t instanceCount)
{
    const RenderParams params = given.Get();
    // MakeDraw takes the start index last, whereas this call has it before the instance count. All
    // of them are int32_t, so the compiler would not notice if they were exchanged.
    const ProceduralDraw draw = MakeDraw(topology, &*indexBuffer, indexCount, instanceCount, startIndex);
    if (draw.indexBuffer != kNoGfxBufferID)
        AddToFrame(new ProceduralIntermediateRenderer(params, draw), params);
}

void RenderPrimitivesIndexedIndirect(const ScriptingRenderParams& given, GfxPrimitiveType topology,
                                     Required<GraphicsBuffer> indexBuffer, Required<GraphicsBuffer> buffer,
                                     int32_t commandCount, int32_t firstCommand)
{
    RenderCommands(given, topology, indexBuffer->GetBufferID(), *buffer, commandCount, firstCommand);
}

void BindRecordedDraws()
{
    BindInternalCall<&RenderMesh>(GRAPHICS "Internal_RenderMesh_Injected");
    BindInternalCall<&RenderMeshInstanced>(GRAPHICS "Internal_RenderMeshInstanced_Injected");
    BindInternalCall<&RenderMeshIndirect>(GRAPHICS "Internal_RenderMeshIndirect_Injected");
    BindInternalCall<&RenderMeshPrimitives>(GRAPHICS "Internal_RenderMeshPrimitives_Injected");
    BindInternalCall<&RenderPrimitives>(GRAPHICS "Internal_RenderPrimitives_Injected");
    BindInternalCall<&RenderPrimitivesIndexed>(GRAPHICS "Internal_RenderPrimitivesIndexed_Injected");
    // A lambda is needed because the script passes no index buffer: it supplies kNoGfxBufferID,
    // while the indexed variant below passes a real one.
    BindInternalCall(GRAPHICS "Internal_RenderPrimitivesIndirect_Injected",
                     [](const ScriptingRenderParams& given, GfxPrimitiveType topology, Required<GraphicsBuffer> buffer,
                        int32_t commandCount, int32_t firstCommand)
                     { RenderCommands(given, topology, kNoGfxBufferID, *buffer, commandCount, firstCommand); });
    BindInternalCall<&RenderPrimitivesIndexedIndirect>(GRAPHICS "Internal_RenderPrimitivesIndexedIndirect_Injected");
}

// --- At once, with the pass that the script has set ---

bool IsPassSet(const char* draw)
{
    // Tells two failures apart for the log. An ID of 0, or an ID whose shader no longer exists,
    // counts as no SetPass at all; channels of kNone mean that SetPass ran but did not succeed.
    // The name in draw serves the message only.
    const ImmediatePass& pass = GetImmediatePass();
    if (pass.shaderID == 0 || !Object::IDToPointer(pass.shaderID))
        LogError("%s requires material.SetPass before!", draw);
    else if (pass.channels == ImmediatePass::kNone)
        LogError("%s requires a successful material.SetPass before!", draw);
    else
        return true;
    return false;
}

/// The part -1 stands for all.
void DrawMeshNow(Mesh& mesh, int32_t subMesh, const Matrix4x4f& matrix)
{
    DrawMeshData data;
    // The pass is checked first, so without one the error is logged and the mesh is not asked for
    // its data.
    if (!IsPassSet("DrawMeshNow") || !mesh.GetDrawData(data))
        return;
    GfxDevice& device = *GetGfxDevice();
    // The immediate draw changes both matrices of the device, so they are kept and put back at the
    // end; otherwise later draws of the script would inherit this mesh's transform.
    const Matrix4x4f view = device.GetViewMatrix(), world = device.GetWorldMatrix();
    // While a camera is current its view is used. Without one, the view that the device already
    // has stays in force.
    if (Camera* camera = GetRenderManager().GetCurrentCamera())
        device.SetViewMatrix(camera->GetWorldToCameraMatrix());
    device.SetWorldMatrixAndType(matrix, ComputeTransformTypeBits(matrix), nullptr);

    // Built once for all parts, from the channels that the pass reads. Another SetPass in between
    // would make it stale.
    const DrawVertexBuffers buffers(device, data, GetImmediatePass().channels);
    // With -1 and a mesh of 3 parts the loop runs from 0 up to 3; with 2 it runs from 2 up to 3,
    // which is that one part.
    const uint32_t first = subMesh == -1 ? 0 : uint32_t(subMesh);
    const uint32_t end = subMesh == -1 ? mesh.GetSubMeshCount() : first + 1;
    for (uint32_t i = first; i < end; ++i)
    {
        const DrawBuffersRange range = PrepareSubMeshDraw(device, data, i);
        buffers.Draw(&range, 1);
    }
    device.SetViewMatrix(view);
    device.SetWorldMatrix(world);
}

void DrawProceduralIndirectNow(GfxPrimitiveType topology, Held<GraphicsBuffer> arguments, int32_t offset)
{
    // The first argument selects the overload that draws on a device, not the queued function of
    // the same name further up. The same holds for DrawProcedural below.
    if (IsPassSet("DrawProceduralIndirectNow"))
        DrawProceduralIndirect(*GetGfxDevice(), {topology, kNoGfxBufferID, GetBufferID(arguments), uint32_t(offset)});
}

void DrawProceduralIndexedIndirectNow(GfxPrimitiveType topology, Held<GraphicsBuffer> indexBuffer,
                                      Held<GraphicsBuffer> arguments, int32_t offset)
{
    if (IsPassSet("DrawProceduralIndexedIndirectNow"))
        DrawProceduralIndirect(*GetGfxDevice(),
                               {topology, GetBufferID(indexBuffer), GetBufferID(arguments), uint32_t(offset)});
}

void DrawMeshNow1(Required<Mesh> mesh, int32_t subMesh, const Vector3f& position, const Quaternionf& rotation)
{
    Matrix4x4f matrix;
    // Only position and rotation go in, so the mesh is drawn at its own size. Scaling needs the
    // variant that takes a matrix.
    matrix.SetTR(position, rotation);
    DrawMeshNow(*mesh, subMesh, matrix);
}

void DrawProceduralNow(GfxPrimitiveType topology, int32_t vertexCount, int32_t instanceCount)
{
    if (IsPassSet("DrawProceduralNow"))
        DrawProcedural(*GetGfxDevice(), MakeDraw(topology, nullptr, vertexCount, instanceCount));
}

void DrawProceduralIndexedNow(GfxPrimitiveType topology, Held<GraphicsBuffer> indexBuffer, int32_t indexCount,
                              int32_t instanceCount)
{
    const ProceduralDraw draw = MakeDraw(topology, indexBuffer, indexCount, instanceCount);
    // The pass is tested first so that a missing one is logged even if the index buffer is missing
    // too. A missing index buffer alone ends the call silently.
    if (IsPassSet("DrawProceduralIndexedNow") && draw.indexBuffer != kNoGfxBufferID)
        DrawProcedural(*GetGfxDevice(), draw);
}

void BindImmediateDraws()
{
    BindInternalCall<&DrawMeshNow1>(GRAPHICS "Internal_DrawMeshNow1_Injected");
    // DrawMeshNow takes a Mesh reference, so the lambda unwraps the required argument before it
    // passes it on.
    BindInternalCall(GRAPHICS "Internal_DrawMeshNow2_Injected",
                     [](Required<Mesh> mesh, int32_t subMesh, const Matrix4x4f& matrix)
                     { DrawMeshNow(*mesh, subMesh, matrix); });
    BindInternalCall<&DrawProceduralNow>(GRAPHICS "Internal_DrawProceduralNow");
    BindInternalCall<&DrawProceduralIndexedNow>(GRAPHICS "Internal_DrawProceduralIndexedNow");
    BindInternalCall<&DrawProceduralIndirectNow>(GRAPHICS "Internal_DrawProceduralIndirectNow");
    BindInternalCall<&DrawProceduralIndirectNow>(GRAPHICS "Internal_DrawProceduralIndirectNowGraphicsBuffer");
    BindInternalCall<&DrawProceduralIndexedIndirectNow>(GRAPHICS "Internal_DrawProceduralIndexedIndirectNow");
    BindInternalCall<&DrawProceduralIndexedIndirectNow>(GRAPHICS
                                                        "Internal_DrawProceduralIndexedIndirectNowGraphicsBuffer");
}

// Nothing refers to this object by name. Constructing it is what hands the binding function over,
// so without it none of the calls would be bound.
const CoreInternalCalls s_DrawCalls(
    []
    {
        BindQueuedDraws();
        BindRecordedDraws();
        BindImmediateDraws();
        BindInternalCall(GRAPHICS "Internal_GetMaxDrawMeshInstanceCount",
                         [] { return int32_t(InstancedMeshIntermediateRenderer::kMostInstances); });
    });
} // namespace
