#include "Runtime/Camera/Batches/BatchRenderer.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

BatchRenderer::BatchRenderer(GfxDevice& device, const RenderNodeQueue& nodes, bool allowsDynamicBatching)
    : m_Device(device)
    , m_Constants(device.GetBuiltinParams())
    , m_Changed(kMemTempAlloc)
    , m_Nodes(nodes)
    , m_AllowsDynamicBatching(allowsDynamicBatching)
{
    constexpr size_t kUsualBatch = 128;
    m_Pending.reserve(kUsualBatch);
}

bool BatchRenderer::ApplyPass(const MaterialPass& pass, GlobalShaderProperties& shaderContext)
{
    Flush();
    m_Changed.Clear();
    m_Channels = ApplyShaderPassWithKeywords(*pass.material, shaderContext, *pass.shader, *pass.pass, pass.subShader,
                                             pass.passIndex, pass.stateOverride, pass.grabRecords);
    m_DisableBatching = pass.shader->GetRuntimeShader()->GetDisableBatching();
    m_MayMoveVertices = m_AllowsDynamicBatching && !pass.isOneOfSeveral;
    return m_Channels != ShaderPass::kCannotBeApplied;
}

void BatchRenderer::Add(const RenderItem& item)
{
    if (m_Channels == ShaderPass::kCannotBeApplied)
        return;
    if (!m_Changed.IsEmpty())
    {
        m_Device.SetShaderPropertiesCopied(m_Changed);
        m_Changed.Clear();
    }

    const RenderNode& node = m_Nodes.GetNode(item.node);
    const BatchKey key = {node.draw, node.drawBatch, node.capabilities, node.geometryFlags};
    const bool canBeBatched =
        node.drawBatch && (m_Channels & 1U << kChannelPosition) != 0 &&
        (m_DisableBatching == RuntimeShader::kBatchingAllowed ||
         (m_DisableBatching == RuntimeShader::kBatchingDisabledWhileFading && node.lodFadeMode == kLODFadeNone));
    if (!canBeBatched || !(key == m_Key))
        Flush();
    m_Key = key;
    m_Pending.push_back(item);
    if (!canBeBatched)
        Flush();
}

void BatchRenderer::Flush()
{
    if (m_Pending.empty())
        return;
    const RenderNode& node = m_Nodes.GetNode(m_Pending[0].node);
    if (m_Pending.size() == 1 || !m_Key.drawBatch)
    {
        m_Device.SetWorldMatrixAndType(node.worldMatrix, node.transformType, &node);
        node.draw(m_Nodes, m_Pending[0], m_Channels);
    }
    else
    {
        m_Key.drawBatch(m_Nodes, {m_Pending.data(), uint32_t(m_Pending.size()), m_MayMoveVertices}, m_Channels);
    }
    m_Pending.clear();
}

void BatchRenderer::SetConstant(BuiltinShaderVector constant, const Vector4f& value)
{
    Flush();
    m_Constants.SetVector(constant, value);
    m_Changed.SetVector(FastPropertyName(FastPropertyName::kVectorKind | constant), value);
}

void BatchRenderer::SetConstant(BuiltinShaderMatrix constant, const Matrix4x4f& value)
{
    Flush();
    m_Constants.SetMatrix(constant, value);
    m_Changed.SetMatrix(FastPropertyName(FastPropertyName::kMatrixKind | constant), value);
}

void BatchRenderer::SetTexture(BuiltinShaderTexEnv texture, const TexturePropertyBinding& value)
{
    Flush();
    m_Constants.texEnvs[texture] = value;
    m_Constants.changed = true;
    m_Changed.SetTextureBinding(FastPropertyName(FastPropertyName::kTexEnvKind | texture), value.textureID,
                                value.dimension);
}
