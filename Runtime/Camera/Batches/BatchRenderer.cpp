/*
 * Collects render items in m_Pending and turns them into as few device draws as their state
 * allows. ApplyPass sets the shader variant and records what its programs read; the setters,
 * ContinuePass and Add use that record to decide whether the collected items must be drawn first.
 * Changed values gather in m_Changed and reach the device in the next Add, when the old items have
 * been drawn. So a pass must be applied first, and Flush must run before anything that the
 * collected items depend on is altered.
 */
#include "Runtime/Camera/Batches/BatchRenderer.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Programs/ShaderSubProgram.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>

bool IsDynamicBatchingEnabled()
{
    return GetBuildSettings().enableDynamicBatching;
}

BatchRenderer::BatchRenderer(GfxDevice& device, const RenderNodeQueue& nodes, const BatchSettings& settings)
    : m_Device(device)
    , m_Constants(device.GetBuiltinParams())
    , m_Changed(kMemTempAlloc)
    , m_Nodes(nodes)
    , m_Settings(settings)
    , m_CanInstance(IsGPUInstancingEnabled())
{
    constexpr size_t kUsualBatch = 128;
    m_Pending.reserve(kUsualBatch);
}

// Turns the keywords of the current instancing mode on just while the pass is applied. So
// m_InstancingMode must be set before the call, and the shared context is left with instancing
// off. ReadPrograms then needs the variants that were chosen.
void BatchRenderer::ApplyVariant(const MaterialPass& pass, GlobalShaderProperties& shaderContext)
{
    ShaderVariants variants = {};
    SetInstancingKeywords(shaderContext.keywords, m_InstancingMode);
    m_Channels = ApplyShaderPassWithKeywords(*pass.material, shaderContext, *pass.shader, *pass.pass, pass.subShader,
                                             pass.passIndex, pass.stateOverride, pass.grabRecords, &variants);
    SetInstancingKeywords(shaderContext.keywords, kInstancingOff);
    ReadPrograms(pass, variants);
}

/// Instances of a sprite are flipped and coloured by the shader. What the device has of them is without normals.
bool BatchRenderer::SuitsSprites() const
{
    constexpr uint32_t kMissing = 1 << kChannelNormal | 1 << kChannelTangent;
    return m_Instancing.HasBuiltin(kInstancedSpriteFlip) && m_Instancing.HasBuiltin(kInstancedSpriteColor) &&
           (m_Channels & kMissing) == 0;
}

bool BatchRenderer::ApplyPass(const MaterialPass& pass, GlobalShaderProperties& shaderContext)
{
    // Items still pending belong to the previous pass and need its key, channels and instancing
    // layout, so they are drawn before any of these change.
    Flush();
    m_Changed.Clear();
    const RenderNode& node = m_Nodes.GetNode(pass.item.node);
    m_Properties = node.GetPropertiesWithHashes(pass.item.subMesh);
    m_GeometryFlags = node.geometryFlags;
    m_Draw = node.draw;
    m_IsAlwaysInstanced = (node.capabilities & RenderNode::kIsAlwaysInstanced) != 0;
    const bool canBeInstanced =
        m_CanInstance && ((m_Settings.allowsInstancing && !pass.isForOneItem) || m_IsAlwaysInstanced);
    m_HasInstancingVariant = canBeInstanced && pass.material->usesInstancing && pass.pass->HasInstancingVariant();
    m_HasProceduralVariant = canBeInstanced && pass.pass->HasProceduralInstancingVariant();
    m_InstancingMode = GetInstancingMode(node.capabilities);
    ApplyVariant(pass, shaderContext);
    // Whether a sprite fits is known only from the instanced variant, so that is applied first and
    // replaced if it doesn't fit. Clearing m_HasInstancingVariant as well keeps GetInstancingMode
    // from answering kInstancingOn for later nodes, which CanFollow would then refuse.
    if (m_InstancingMode == kInstancingOn && SpriteDraw::Find(node) && !SuitsSprites())
    {
        m_HasInstancingVariant = false;
        m_InstancingMode = kInstancingOff;
        ApplyVariant(pass, shaderContext);
    }
    m_DisableBatching = pass.shader->GetRuntimeShader()->GetDisableBatching();
    m_Shader = pass.shader;
    m_Material = pass.material;
    m_IsOneOfSeveral = pass.isOneOfSeveral;
    return m_Channels != ShaderPass::kCannotBeApplied;
}

void BatchRenderer::Add(const RenderItem& item)
{
    if (m_Channels == ShaderPass::kCannotBeApplied)
        return;
    // Whatever filled m_Changed has flushed before, so nothing pending is drawn with the new
    // values.
    if (!m_Changed.IsEmpty())
    {
        m_Device.SetShaderPropertiesCopied(m_Changed);
        m_Changed.Clear();
    }

    const RenderNode& node = m_Nodes.GetNode(item.node);
    const bool isInstanced = m_Instancing.IsInstanced();
    const uint32_t ignored = isInstanced ? 0U : uint32_t(RenderNode::kCanBeInstanced);
    const BatchKey key = {node.draw, node.drawBatch, node.capabilities & ~ignored, node.geometryFlags};
    const bool mayBeBatched =
        (m_Channels & 1U << kChannelPosition) != 0 &&
        (m_DisableBatching == RuntimeShader::kBatchingAllowed ||
         (m_DisableBatching == RuntimeShader::kBatchingDisabledWhileFading && node.lodFadeMode == kLODFadeNone));
    const bool canBeBatched = node.drawBatch && (isInstanced || mayBeBatched);
    // Flush reads m_Key, so it must run before the key is replaced. An item that can't be batched
    // is flushed around on both sides, here and below, and so is drawn alone.
    if (!canBeBatched || !(key == m_Key))
        Flush();
    m_Key = key;
    // Must come before the push: AddInstance takes an empty m_Pending as the sign of a batch's
    // first item.
    if (isInstanced)
        AddInstance(item);
    m_Pending.push_back(item);
    if (!canBeBatched)
        Flush();
}

/// Whether a pass draws both with the same state, in which nothing is just for one of them.
static bool LookAlike(const RenderNode& a, const RenderNode& b)
{
    const bool isOneMirrored = ((a.transformType ^ b.transformType) & kTransformTypeNegativeScale) != 0;
    return a.draw == b.draw && a.drawBatch == b.drawBatch && a.capabilities == b.capabilities &&
           a.geometryFlags == b.geometryFlags && a.propertiesKey == b.propertiesKey &&
           a.propertiesLayoutHash == b.propertiesLayoutHash && !a.HasPropertiesPerMaterial() &&
           a.lodFadeMode == kLODFadeNone && b.lodFadeMode == kLODFadeNone && a.proxyVolume == b.proxyVolume &&
           std::ranges::equal(a.lightmapIndex, b.lightmapIndex) && !a.HasLightmap(kStaticLightmap) &&
           !a.HasLightmap(kDynamicLightmap) && !isOneMirrored;
}

// An empty m_Pending refuses too: constants may be waiting in m_Changed, which Add sends and this
// doesn't. Whatever is pending has passed Add's test for batching, and a node that looks alike has
// the same draw functions, capabilities and geometry flags, so m_Key stays right without being
// set.
bool BatchRenderer::AddAlike(const RenderItem& item, const SharedMaterialData* material)
{
    if (m_Pending.empty() || material != m_Material ||
        !LookAlike(m_Nodes.GetNode(item.node), m_Nodes.GetNode(m_Pending.back().node)))
        return false;
    if (m_Instancing.IsInstanced())
        AddInstance(item);
    m_Pending.push_back(item);
    return true;
}

void BatchRenderer::Flush()
{
    if (m_Pending.empty())
        return;
    const RenderNode& node = m_Nodes.GetNode(m_Pending[0].node);
    const bool isInstanced = m_Instancing.IsInstanced();
    // A lone item takes the plain path, except under instancing, where even one item needs the
    // instance data that only the batch carries.
    if ((m_Pending.size() == 1 && !isInstanced) || !m_Key.drawBatch)
    {
        m_Device.SetWorldMatrixAndType(node.worldMatrix, node.transformType, &node);
        node.draw(m_Nodes, m_Pending[0], m_Channels);
    }
    else
    {
        const bool mayMoveVertices = m_Settings.allowsDynamicBatching && !m_IsOneOfSeveral;
        RenderBatch batch = {m_Pending.data(), uint32_t(m_Pending.size()), mayMoveVertices};
        batch.instancing = isInstanced ? &m_Instancing : nullptr;
        batch.instanceVectors = m_InstanceVectors.data();
        batch.materials = m_InstanceMaterials.data();
        batch.previousMatrixFrame = m_Settings.previousMatrixFrame;
        m_Key.drawBatch(m_Nodes, batch, m_Channels);
    }
    m_Pending.clear();
    m_InstanceVectors.clear();
    m_InstanceMaterials.clear();
}

// --- Instances ---

InstancingMode BatchRenderer::GetInstancingMode(uint32_t capabilities) const
{
    if (m_HasInstancingVariant && (capabilities & RenderNode::kCanBeInstanced))
        return kInstancingOn;
    if (m_HasProceduralVariant && (capabilities & RenderNode::kCanBeInstancedProcedurally))
        return kInstancingProcedural;
    return kInstancingOff;
}

void BatchRenderer::ReadPrograms(const MaterialPass& pass, const ShaderVariants& variants)
{
    const GpuProgramParameters* programs[kShaderTypeCount] = {};
    const GpuProgramParameters* instancedPrograms[kShaderTypeCount] = {};
    // The masks are joined over all stages: a constant that any one stage reads once for the whole
    // draw counts as shared.
    m_SharedConstants = {};
    for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
    {
        const GpuProgram* const program = variants[stage] ? variants[stage]->GetGpuProgram() : nullptr;
        if (!program)
            continue;
        const GpuProgramParameters& parameters = *program->GetParameters();
        programs[stage] = &parameters;
        instancedPrograms[stage] = m_InstancingMode == kInstancingOn ? &parameters : nullptr;
        for (size_t i = 0; i < std::size(m_SharedConstants.vectors); ++i)
            m_SharedConstants.vectors[i] |= parameters.m_BuiltinVectorMask[i];
        m_SharedConstants.matrices |= parameters.m_BuiltinMatrixMask;
        m_SharedConstants.textures |= parameters.m_BuiltinTexEnvMask;
    }
    m_Inputs.Read(*pass.pass, programs, *pass.material);
    m_Instancing.Build(instancedPrograms);
    m_Instancing.SetMaterial(pass.material);
    // Both remembered layouts were answers about the previous programs.
    m_SuitableLayout = m_UnreadLayout = 0;
}

// Only a layout that fits is remembered, so a run of items with that layout asks the sheet just
// once, while one that doesn't fit is checked each time.
bool BatchRenderer::SuitsInstances(const RenderNodeProperties& properties)
{
    if (!m_Instancing.IsInstanced())
        return false;
    if (!properties.sheet || properties.layoutHash == m_SuitableLayout)
        return true;
    if (!m_Instancing.IsPropertySheetCompatible(*properties.sheet))
        return false;
    m_SuitableLayout = properties.layoutHash;
    return true;
}

void BatchRenderer::AddInstance(const RenderItem& item)
{
    if (m_Pending.empty() && !SuitsInstances(m_Properties))
        m_Device.SetShaderPropertiesShared(*m_Properties.sheet); // all that follow have the same
    m_InstanceMaterials.push_back(m_Material);
    const Vector4f* const constants = m_Constants.vectors;
    // Each instance copies the constants as they are now, which lets SetConstant change such
    // values without a flush. The order is fixed: probes from SHAr up to and including SHC, then
    // occlusion, then the two lightmap vectors; what the layout lacks is left out.
    if (m_Instancing.HasLightProbes())
        m_InstanceVectors.insert(m_InstanceVectors.end(), constants + kShaderVecSHAr, constants + kShaderVecSHC + 1);
    if (m_Instancing.HasBuiltin(kInstancedProbesOcclusion))
        m_InstanceVectors.push_back(constants[kShaderVecProbesOcclusion]);
    if (m_Instancing.HasLightmaps())
    {
        m_InstanceVectors.push_back(constants[kShaderVecLightmapST]);
        m_InstanceVectors.push_back(constants[kShaderVecDynamicLightmapST]);
    }
}

// --- Going on with a pass ---

bool BatchRenderer::IsUnread(const RenderNodeProperties& properties)
{
    if (properties.valueHash == 0 || (properties.sheet && properties.layoutHash == m_UnreadLayout))
        return true;
    if (!properties.sheet || m_Inputs.ReadsAny(*properties.sheet)) // without a sheet, its draws bind what they like
        return false;
    m_UnreadLayout = properties.layoutHash;
    return true;
}

// Properties can share a draw in three cases: they are equal, each instance can carry its own, or
// the shader reads neither. Both must meet the same case: if one is unread and the other merely
// suits instances, they are drawn apart.
bool BatchRenderer::AreDrawnTogether(const RenderNodeProperties& a, const RenderNodeProperties& b)
{
    return (a.valueHash == b.valueHash && a.layoutHash == b.layoutHash) || (SuitsInstances(a) && SuitsInstances(b)) ||
           (IsUnread(a) && IsUnread(b));
}

bool BatchRenderer::CanFollow(const RenderNode& node) const
{
    if (node.draw != m_Draw) // another kind of renderer, which may have bound textures of its own
        return false;
    if (node.geometryFlags != m_GeometryFlags || GetInstancingMode(node.capabilities) != m_InstancingMode)
        return false;
    // If the settings don't allow instancing, ApplyPass considered instanced variants just for
    // nodes that are always instanced, so the two kinds mustn't share a pass.
    return m_Settings.allowsInstancing ||
           ((node.capabilities & RenderNode::kIsAlwaysInstanced) != 0) == m_IsAlwaysInstanced;
}

PassInputs::Difference BatchRenderer::CompareMaterial(const MaterialPass& pass) const
{
    if (pass.material == m_Material)
        return PassInputs::kAlike;
    // Those that are always instances write the material's values themselves.
    const bool mayDiffer = pass.shader == m_Shader && pass.isOneOfSeveral == m_IsOneOfSeveral && !m_IsAlwaysInstanced;
    return mayDiffer ? m_Inputs.Compare(*pass.material) : PassInputs::kUnlike;
}

/// Whether setting the new numbers leaves nothing of the old ones.
static bool Replaces(const RenderNodeProperties& properties, const RenderNodeProperties& old)
{
    // With the same layout each old number is overwritten. Textures and buffers aren't numbers, so
    // a sheet with any of them is refused.
    return properties.sheet && old.sheet && properties.layoutHash == old.layoutHash &&
           old.sheet->GetPropertyCount(kShaderPropTexture) == 0 &&
           old.sheet->GetPropertyCount(kShaderPropConstantBuffer) == 0 &&
           old.sheet->GetPropertyCount(kShaderPropBuffer) == 0;
}

// Has three outcomes: false asks for ApplyPass; values that are alike let the item join the
// pending ones; values that can be replaced flush first and go on with the same pass. After true,
// the caller still has to add the item.
bool BatchRenderer::ContinuePass(const MaterialPass& pass)
{
    const RenderNode& node = m_Nodes.GetNode(pass.item.node);
    if (!CanFollow(node))
        return false;
    const PassInputs::Difference difference = CompareMaterial(pass);
    if (difference == PassInputs::kUnlike)
        return false;
    const RenderNodeProperties own = node.GetPropertiesWithHashes(pass.item.subMesh);
    const bool isDrawnTogether = AreDrawnTogether(own, m_Properties);
    if (difference == PassInputs::kAlike && isDrawnTogether)
    {
        m_Material = pass.material;
        return true;
    }
    // The old properties must leave nothing behind: they are drawn together with the new ones,
    // unread, or wholly overwritten.
    if (m_Instancing.IsInstanced() || !(isDrawnTogether || IsUnread(m_Properties) || Replaces(own, m_Properties)))
        return false;
    // The pending items need the old material numbers; the new ones wait in m_Changed for Add.
    Flush();
    if (difference == PassInputs::kNumbersDiffer)
        m_Inputs.SetNumbers(*pass.material, m_Changed);
    m_Properties = own;
    m_Material = pass.material;
    return true;
}

// --- Constants ---

void BatchRenderer::SetConstant(BuiltinShaderVector constant, const Vector4f& value)
{
    // Each word holds 32 constants: number 37 is bit 5 of word 1, as 37 / 32 is 1 and 37 % 32 is
    // 5.
    const bool isShared = (m_SharedConstants.vectors[constant / 32] >> constant % 32 & 1) != 0;
    if (isShared)
        Flush();
    // Stored even if it isn't shared, since AddInstance and the next applied pass read it from
    // here. Several shared constants set in a row flush pending items once at most; they gather in
    // m_Changed until the next Add.
    m_Constants.SetVector(constant, value);
    if (isShared)
        m_Changed.SetVector(FastPropertyName(FastPropertyName::kVectorKind | constant), value);
}

void BatchRenderer::SetConstant(BuiltinShaderMatrix constant, const Matrix4x4f& value)
{
    const bool isShared = (m_SharedConstants.matrices >> constant & 1) != 0;
    if (isShared)
        Flush();
    m_Constants.SetMatrix(constant, value);
    if (isShared)
        m_Changed.SetMatrix(FastPropertyName(FastPropertyName::kMatrixKind | constant), value);
}

void BatchRenderer::SetTexture(BuiltinShaderTexEnv texture, const TexturePropertyBinding& value)
{
    const bool isShared = (m_SharedConstants.textures >> texture & 1) != 0;
    if (isShared)
        Flush();
    m_Constants.texEnvs[texture] = value;
    // The array is written directly, so the flag is raised here by hand.
    m_Constants.changed = true;
    if (isShared)
        m_Changed.SetTextureBinding(FastPropertyName(FastPropertyName::kTexEnvKind | texture), value.textureID,
                                    value.dimension);
}
