/*
 * Carries out recorded draw commands on the graphics device. An Execute overload that draws with a
 * material first looks up what it needs, such as a render node or mesh, and sets what holds for
 * the whole draw, such as the world matrix or the instancing keywords. It then hands a callback to
 * DrawWithPasses, which applies the shader passes one after another and calls back for each that
 * could be applied. The callback binds the command's property sheet, where there is one, and
 * issues the draw itself. Instancing keywords are state shared with later commands through
 * m_Globals, so they are switched back afterwards.
 */
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/CommandBuffers/Execution/CommandBufferExecution.h"
#include "Runtime/Core/FormatIndexed.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Graphics/InstanceProbeRecord.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Graphics/ProceduralDraws.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>

using namespace RenderingCommands;

// --- What draws have in common ---

template <class Draw>
void CommandBufferExecution::DrawWithPasses(uint32_t slot, int32_t wantedPass, const Draw& draw)
{
    // A missing material, shader or runtime shader ends the draw without a message; only a bad
    // pass index is reported.
    Material* const material = m_State.GetMaterial(slot);
    Shader* const shader = material ? material->GetShader() : nullptr;
    const RuntimeShader* const runtime = shader ? shader->GetRuntimeShader() : nullptr;
    if (!runtime)
        return;
    const SubShader& subShader = runtime->GetActiveSubShader();
    const int32_t passCount = int32_t(subShader.GetPassCount());
    // Besides the indices from 0 to passCount - 1, kAllPasses is the one value let through. With
    // three passes, asking for pass 3 ends here.
    if (wantedPass < kAllPasses || wantedPass >= passCount)
    {
        LogStringOnce(core::FormatIndexed("RenderingCommandBuffer: shader {0}: invalid pass index {1} in {2}",
                                          shader->GetName(), wantedPass, GetRenderingCommandName(m_Kind)),
                      kError);
        return;
    }
    // Holds a reference until the Release after the loop, so nothing in between may leave the
    // function early.
    const SharedMaterialData* const data = material->AcquireSharedMaterialData();
    // Turns the request into a half-open range. With three passes, pass 1 runs from 1 to 2, and
    // kAllPasses from 0 to 3, the lower bound being lifted to 0 by std::max.
    const int32_t end = wantedPass == kAllPasses ? passCount : wantedPass + 1;
    for (int32_t pass = std::max(wantedPass, 0); pass < end; ++pass)
    {
        // Filled in by the call below, which returns the channels and writes the variants through
        // the last pointer. The callback must not keep it, as it lives for one turn of the loop
        // and refers to material data that is released at the end.
        AppliedPass applied = {0, *data, {}};
        applied.channels =
            ApplyShaderPassWithKeywords(*data, m_Globals, *shader, subShader.GetPass(uint32_t(pass)),
                                        runtime->GetActiveSubShaderIndex(), pass, nullptr, nullptr, &applied.variants);
        // A pass that cannot be applied is left out, and the passes after it still get their turn.
        if (applied.channels != ShaderPass::kCannotBeApplied)
            draw(applied);
    }
    data->Release();
}

using Properties = SharedObjectRef<const ShaderPropertySheet>;

/// Returns a copy once textures of the sheet were unloaded, with those that can be loaded again: the render thread may
/// still read the sheet itself.
static Properties WithTextures(const Properties& properties)
{
    // In the usual case the same sheet is shared and nothing is copied.
    if (!HasUnloadedTexture(*properties))
        return properties;
    auto* const copy = NewWithLabel<ShaderPropertySheet>(kMemTempJobAlloc, kMemTempJobAlloc);
    copy->CopyPropertiesFrom(*properties);
    RestoreUnloadedTextures(*copy);
    return Adopt<const ShaderPropertySheet>(copy);
}

void CommandBufferExecution::ApplyProperties(uint32_t properties)
{
    // The reference returned by WithTextures lives until the end of this statement, so a fresh
    // copy stays alive through the call. kNoPropertySheet leaves the device's properties as they
    // are.
    if (properties != kNoPropertySheet)
        m_Device.SetShaderPropertiesShared(*WithTextures(m_State.GetCommands().properties[properties]));
}

// Returns null if the draw has no node, which callers take as nothing to draw. The cast is
// unchecked, so the index must belong to a draw whose node carries DrawMeshData.
const DrawMeshData* CommandBufferExecution::FindMesh(uint32_t draw) const
{
    const uint32_t node = m_State.GetNode(draw);
    return node != CommandBufferState::kNoNode ? static_cast<const DrawMeshData*>(m_Nodes.GetNode(node).drawData)
                                               : nullptr;
}

// --- Renderers and meshes ---

void CommandBufferExecution::Execute(const DrawRenderer& command)
{
    const uint32_t index = m_State.GetNode(command.draw);
    if (index == CommandBufferState::kNoNode)
        return;
    const RenderNode& node = m_Nodes.GetNode(index);
    // Matrix and type come from the node here, and the node goes along; mesh draws below take the
    // matrix from the command and pass no node.
    m_Device.SetWorldMatrixAndType(node.worldMatrix, node.transformType, &node);
    DrawWithPasses(command.material, command.pass,
                   [&](const AppliedPass& pass) {
                       // The node brings its own draw function. Only the submesh and the channels
                       // of the applied pass are chosen here.
                       node.draw(m_Nodes, {index, node.GetSubMesh(uint32_t(command.subMesh))}, pass.channels);
                   });
}

void CommandBufferExecution::Execute(const DrawMesh& command)
{
    const DrawMeshData* const mesh = FindMesh(command.draw);
    if (!mesh)
        return;
    m_Device.SetWorldMatrixAndType(command.matrix, ComputeTransformTypeBits(command.matrix), nullptr);
    DrawWithPasses(command.material, command.pass,
                   [&](const AppliedPass& pass)
                   {
                       // Runs once for each applied pass, so the sheet is bound again after every
                       // change of pass.
                       ApplyProperties(command.properties);
                       const DrawBuffersRange range = PrepareSubMeshDraw(m_Device, *mesh, command.subMesh);
                       DrawVertexBuffers(m_Device, *mesh, pass.channels).Draw(&range, 1);
                   });
}

void CommandBufferExecution::Execute(const DrawRendererList& command)
{
    // A list without a context is skipped silently.
    if (command.list.context)
        ExecuteRendererList(command.list);
}

void CommandBufferExecution::Execute(const DrawOcclusionMesh& command)
{
    VRDeviceInterface* const vrDevice = GetVRDeviceInterface();
    const RectInt& viewport = command.viewport;
    // Without an active VR device the command does nothing. The integer viewport is converted to
    // floats for the device interface.
    if (vrDevice && vrDevice->IsDeviceActive())
        vrDevice->DrawOcclusionMesh(
            Rectf(float(viewport.x), float(viewport.y), float(viewport.width), float(viewport.height)));
}

// --- Many instances ---

void CommandBufferExecution::Execute(const DrawMeshInstanced& command)
{
    const DrawMeshData* const mesh = FindMesh(command.draw);
    if (!mesh)
        return;
    constexpr int32_t kNoOcclusion = -1;
    constexpr uint32_t kDefaultRenderingLayer = 1;
    // The named reference keeps the sheet, or its copy, alive through all passes, since the
    // instance data is read from it in the callback. The index is used without a test for
    // kNoPropertySheet, so the command must name a real sheet.
    const Properties properties = WithTextures(m_State.GetCommands().properties[command.properties]);
    const InstanceProbeRecord instances(*properties, nullptr, nullptr, nullptr, kNoOcclusion, kDefaultRenderingLayer);
    // Must come before DrawWithPasses, which hands m_Globals to the code that applies each pass
    // with its keywords.
    SetInstancingKeywords(m_Globals.keywords, kInstancingOn);
    DrawWithPasses(command.material, command.pass,
                   [&](const AppliedPass& pass)
                   {
                       InstancingLayout layout;
                       // The layout depends on the variants chosen for this pass, so it is built
                       // anew each time. A pass whose layout is not instanced draws nothing.
                       layout.Build(pass.variants);
                       layout.SetMaterial(&pass.material);
                       if (layout.IsInstanced())
                           DrawMeshInstancedFromPropertyArrays(m_Device, layout, instances, *mesh, command.subMesh,
                                                               pass.channels);
                   });
    // Without this, later commands would apply their passes with the instancing keyword still set.
    SetInstancingKeywords(m_Globals.keywords, kInstancingOff);
}

/// The shader alone knows where they are.
template <class Command, class Draw>
void CommandBufferExecution::DrawProceduralInstances(const Command& command, const Draw& draw)
{
    // Tested before the keywords are touched, so this early return has nothing to undo.
    const DrawMeshData* const mesh = FindMesh(command.draw);
    if (!mesh)
        return;
    // The instances' places do not come from the command, so the object matrix is kept neutral.
    m_Device.SetWorldMatrix(Matrix4x4f::identity);
    SetInstancingKeywords(m_Globals.keywords, kInstancingProcedural);
    DrawWithPasses(command.material, command.pass,
                   [&](const AppliedPass& pass)
                   {
                       PrepareProceduralInstances(m_Device);
                       ApplyProperties(command.properties);
                       // The caller's callback receives the buffers and the range of the submesh,
                       // and decides where the instance count comes from.
                       draw(DrawVertexBuffers(m_Device, *mesh, pass.channels),
                            PrepareSubMeshDraw(m_Device, *mesh, command.subMesh));
                   });
    SetInstancingKeywords(m_Globals.keywords, kInstancingOff);
}

void CommandBufferExecution::Execute(const DrawMeshInstancedProcedural& command)
{
    // A negative count would turn into a huge one in the cast below: -1 would become 4294967295
    // instances.
    if (command.instanceCount <= 0)
        return;
    DrawProceduralInstances(command,
                            [&](const DrawVertexBuffers& buffers, DrawBuffersRange range)
                            {
                                // The range is taken by value, so the count can be written into it
                                // before the draw.
                                range.instanceCount = uint32_t(command.instanceCount);
                                buffers.Draw(&range, 1);
                            });
}

void CommandBufferExecution::Execute(const DrawMeshInstancedIndirect& command)
{
    if (!GetGraphicsCaps().m_HasIndirectArgumentsBuffer)
    {
        LogError("Indirect argument buffers are not supported.");
        return;
    }
    // Only the topology of the prepared range is used; the counts are read from the argument
    // buffer at the given offset.
    DrawProceduralInstances(command, [&](const DrawVertexBuffers& buffers, const DrawBuffersRange& range)
                            { buffers.DrawIndirect(range.topology, command.arguments, command.argumentsOffset); });
}

// --- Vertices that the shader makes. It also says which faces are in front: matrices that mirror change nothing. ---

void CommandBufferExecution::DrawProcedurally(const RenderingCommands::DrawProcedural& command, GfxBufferID indexBuffer)
{
    // Serves both the plain and the indexed command: kNoGfxBufferID as index buffer stands for a
    // draw without indices, and vertexCount then counts vertices.
    const ProceduralDraw draw = {.topology = command.topology,
                                 .indexBuffer = indexBuffer,
                                 .count = command.vertexCount,
                                 .instanceCount = command.instanceCount};
    // The type is fixed instead of computed from the matrix as for meshes, so a mirroring matrix
    // does not flip the faces.
    m_Device.SetWorldMatrixAndType(command.matrix, kTransformTypeUniformScale, nullptr);
    DrawWithPasses(command.material, command.pass,
                   [&](const AppliedPass& pass)
                   {
                       ApplyProperties(command.properties);
                       ::DrawProcedural(m_Device, draw, pass.channels);
                   });
}

void CommandBufferExecution::Execute(const RenderingCommands::DrawProcedural& command)
{
    DrawProcedurally(command, kNoGfxBufferID);
}

void CommandBufferExecution::Execute(const DrawProceduralIndexed& command)
{
    DrawProcedurally(command.draw, command.indexBuffer);
}

void CommandBufferExecution::DrawIndirect(const RenderingCommands::DrawProceduralIndirect& command,
                                          GfxBufferID indexBuffer)
{
    // Works like DrawProcedurally, except that the counts lie in the argument buffer and so are
    // not known here.
    const ProceduralIndirectDraw draw = {command.topology, indexBuffer, command.arguments, command.argumentsOffset};
    m_Device.SetWorldMatrixAndType(command.matrix, kTransformTypeUniformScale, nullptr);
    DrawWithPasses(command.material, command.pass,
                   [&](const AppliedPass& pass)
                   {
                       ApplyProperties(command.properties);
                       ::DrawProceduralIndirect(m_Device, draw, pass.channels);
                   });
}

void CommandBufferExecution::Execute(const RenderingCommands::DrawProceduralIndirect& command)
{
    DrawIndirect(command, kNoGfxBufferID);
}

void CommandBufferExecution::Execute(const DrawProceduralIndexedIndirect& command)
{
    DrawIndirect(command.draw, command.indexBuffer);
}
