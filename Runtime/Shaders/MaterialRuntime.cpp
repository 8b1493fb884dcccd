/*
 * Keeps the data that a material is drawn with in step with its shader, keywords, textures and
 * values. The data is reference-counted and copied on write: GetWritableSharedData makes a copy
 * when others hold it, and notes that batches need an update. Changes mostly set flags, and
 * GetSharedMaterialData does the pending work in a fixed order: build, texture stacks, hashes,
 * then what batches bind. When a shader or texture goes away, the materials that use it are
 * detached from it, and EnsureBuilt connects them again later.
 */
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/RenderNodes/BatchRendererGroupChangeRegistry.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Shaders/Batching/BatcherActivity.h"
#include "Runtime/Shaders/Batching/ShaderBatching.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

// --- The shader ---

Shader* Material::GetShader() const
{
    Shader* const shader = m_Shader;
    return shader ? shader : Shader::GetErrorShader();
}

bool Material::ShaderMissingOrUnsupported() const
{
    const Shader* const shader = m_Shader;
    return !shader || !shader->IsSupported();
}

void Material::SetShader(Shader* shader)
{
    m_Shader = shader;
    OnShaderAssigned();
    ReportObjectChanged(this);
}

void Material::OnShaderAssigned()
{
    // Each assignment resets the custom queue and the render type tag, even when the shader is the
    // same as before.
    m_CustomRenderQueue = -1;
    SetOverrideTagByID(kShaderTagRenderType, 0);
    // Compares with the shader that the data is bound to, so the keywords are bound again only
    // when that one differs.
    if (Shader* const shader = m_Shader; GetWritableSharedData().shader != shader)
        BindSharedData(shader);
    // Must follow BindSharedData, which leaves the keywords off.
    ValidateKeywords();
    BuildProperties();
}

/// Turns all keywords off. ValidateKeywords turns them on again.
void Material::BindSharedData(Shader* shader)
{
    SharedMaterialData& data = GetWritableSharedData();
    if (shader)
        data.keywords.BindToSpace(shader->GetKeywordSpace());
    data.shader = shader;
    // The hashes still belong to the previous shader and its keywords.
    data.needsUpdate = true;
}

template <class Function>
static void ForEachMaterial(Function function)
{
    for (Material* material : FindAllObjects<Material>())
        function(*material);
}

void Material::DetachShaderFromAllMaterials(const Shader& shader)
{
    // Asks for the error shader only if it is loaded, so that unloading one shader doesn't load
    // another.
    Shader* const errorShader = Shader::GetErrorShaderIfLoaded();
    ForEachMaterial(
        [&](Material& material)
        {
            // Looks at the shader that the data is bound to, which can differ from m_Shader, for
            // instance while the error shader stands in.
            if (material.m_SharedData->shader != &shader)
                return;
            // When the error shader itself goes away, nothing can stand in for it, so the data is
            // left without a shader.
            material.BindSharedData(errorShader == &shader ? nullptr : errorShader);
            // BindSharedData has turned the keywords off, so their names are kept here.
            material.m_SharedData->unresolvedKeywordNames = material.GetShaderKeywords();
        });
}

// `textures` must be sorted by ID, since binary_search depends on it.
static bool HasAnyTexture(const ShaderPropertySheet& properties, const dynamic_array<TextureID>& textures)
{
    for (uint32_t i = 0; i < properties.GetPropertyCount(kShaderPropTexture); ++i)
    {
        const void* const binding = properties.GetProperty(i, kShaderPropTexture).data;
        if (binding && std::binary_search(textures.begin(), textures.end(),
                                          static_cast<const TexturePropertyBinding*>(binding)->textureID))
            return true;
    }
    return false;
}

void Material::ForgetTextures(const dynamic_array<TextureID>& textures)
{
    ForEachMaterial(
        [&](Material& material)
        {
            // Tested before GetWritableSharedData, so materials without these textures get no copy
            // and no batch update.
            if (!HasAnyTexture(*material.m_SharedData->properties, textures))
                return;
            SharedMaterialData& data = material.GetWritableSharedData();
            for (const TextureID texture : textures)
                if (!IsTextureAssetRemembered(texture))
                    data.properties->ClearTextureID(texture);
            // Makes the next EnsureBuilt call AssignTextures. Until then, IsReadyForRendering
            // returns false.
            data.hasLostTextures = true;
        });
}

void Material::ResizeAllKeywordStates()
{
    ForEachMaterial(
        [](Material& material)
        {
            SharedMaterialData& data = material.GetWritableSharedData();
            if (!data.shader)
                return;
            data.keywords.ResizeToSpace(data.shader->GetKeywordSpace());
            data.needsUpdate = true;
        });
}

// --- The shared data ---

SharedMaterialData& Material::GetWritableSharedData()
{
    // Data that others hold, such as through AcquireSharedMaterialData, must not change under
    // them.
    if (!m_SharedData->IsOnlyReference())
    {
        auto* const copy = NewWithLabel<SharedMaterialData>(kMemMaterial, *m_SharedData);
        copy->unresolvedKeywordNames = m_InvalidKeywords; // copies are made without them
        // Gives up this material's reference alone; the other holders keep the old data alive.
        std::exchange(m_SharedData, copy)->Release();
    }
    // Each call counts as a change, whether or not the caller writes anything, so code that only
    // reads should use m_SharedData.
    GetBatchRendererGroupChangeRegistry().NotifyChanged(kRenderResourceMaterial, GetInstanceID());
    m_SharedData->needsBatchUpdate = true;
    return *m_SharedData;
}

void Material::MarkForUpdate()
{
    GetWritableSharedData().needsUpdate = true;
}

void Material::ClearRuntimeProperties()
{
    SharedMaterialData& data = GetWritableSharedData();
    data.properties->Clear();
    data.textureStacks.Release();
    // The next EnsureBuilt fills the sheet again from the defaults and the saved values. Values
    // that were never saved don't return.
    data.isBuilt = false;
}

void Material::EnsureBuilt() const
{
    // Building is put off until a value is needed, which may be in a const getter.
    Material& self = const_cast<Material&>(*this);
    // The sheet is already filled, so only the shader, keywords and stacks are renewed.
    // BuildProperties would fill the sheet again, replacing values that were set at run-time and
    // not saved.
    if (Shader* const own = m_Shader; own && own != m_SharedData->shader && m_SharedData->isBuilt)
    {
        self.BindSharedData(own); // the shader was unloaded, and is back
        self.ValidateKeywords();
        self.m_SharedData->textureStacks.SetStored(*m_SharedData, m_BuildTextureStacks);
    }
    else if (!m_SharedData->isBuilt || !m_SharedData->shader)
        self.BuildProperties();
    // Checked last, because BuildProperties assigns the textures itself and clears the flag.
    if (m_SharedData->hasLostTextures)
        self.AssignTextures();
}

/// Called once the textures are needed: until then, memory is what they were unloaded for.
void Material::AssignTextures()
{
    SharedMaterialData& data = GetWritableSharedData();
    data.hasLostTextures = false;
    // The order matters: saved textures first, then the unloaded ones, and at the end the shader's
    // non-modifiable textures, which thereby replace whatever was set under their names.
    m_SavedProperties.AssignMissingTexturesTo(*data.properties);
    RestoreUnloadedTextures(*data.properties);
    if (Shader* const shader = data.shader)
        for (const auto& [name, texture] : shader->GetNonModifiableTextures())
            data.properties->SetTexture(FastPropertyName(name.c_str()), texture);
}

void Material::BuildProperties()
{
    Shader* const own = m_Shader;
    Shader* const shader = own ? own : Shader::GetErrorShader();
    // The material stays unbuilt, so a later EnsureBuilt tries again.
    if (!shader || !shader->GetRuntimeShader())
        return;
    SharedMaterialData& data = GetWritableSharedData();
    const ShaderPropertySheet& defaults = shader->GetRuntimeShader()->GetDefaultProperties();
    // Defaults go in first and saved values over them: with a default of 0.5 and a saved 0.8, the
    // sheet ends with 0.8. A property without a saved entry gets one in between, from the default.
    data.properties->CopyPropertiesFrom(defaults);
    m_SavedProperties.AddMissingShaderProperties(defaults);
    m_SavedProperties.AssignDefinedPropertiesTo(*data.properties);
    if (data.shader != shader)
    {
        BindSharedData(shader);
        ValidateKeywords();
    }
    data.isBuilt = true;
    data.hasLostTextures = false;
    data.ownerInstanceID = GetInstanceID();
    data.textureStacks.SetStored(data, m_BuildTextureStacks);
    // Passes `own` and not `shader`, so the hashes stay 0 while the error shader is used.
    UpdateKeywordsAndHashes(own);
    for (const auto& [name, texture] : shader->GetNonModifiableTextures())
        data.properties->SetTexture(FastPropertyName(name.c_str()), texture);
    // The cached names may come from another shader.
    m_MainTextureProperty.reset();
    m_MainColorProperty.reset();
}

/// `shader`: null while the material draws with the error shader.
void Material::UpdateKeywordsAndHashes(Shader* shader)
{
    SharedMaterialData& data = GetWritableSharedData();
    // A different count means that the keyword space has changed since the state was made, so the
    // state is made again from the names.
    if (shader && data.keywords.GetBitCount() != shader->GetKeywordSpace().GetKeywordCount())
    {
        data.keywords.FromNames(shader->GetKeywordSpace(), m_ValidKeywords);
        data.unresolvedKeywordNames = m_InvalidKeywords;
    }
    // Cleared before the early return, so a material without a shader isn't worked on again at
    // each call.
    data.needsUpdate = false;
    data.layoutHash = data.perMaterialLayoutHash = data.stateKey = data.keywordHash = 0;
    if (!data.isBuilt || !shader || !shader->GetRuntimeShader())
        return;
    data.keywordHash = data.keywords.Hash();

    RuntimeShader& runtime = *shader->GetRuntimeShader();
    GfxDevice* const device = GetGfxDevice();
    const PropertyValueSources sources = {data.properties, &GetGlobalShaderProperties().sheet,
                                          device ? &device->GetBuiltinParams() : nullptr};
    data.stateKey = ComputePropertyValuesHash(runtime.GetStateProperties(), sources);
    // A key of 0 means that there are no state objects to prepare.
    if (data.stateKey != 0 && device)
        runtime.PrepareStateObjects(data.stateKey, sources);
}

void Material::UpdateHashesIfNeeded()
{
    if (m_SharedData->needsUpdate)
        UpdateKeywordsAndHashes(m_Shader);
}

// --- What batches bind ---

bool Material::NeedsBatchUpdate() const
{
    // The flag stays set while the batcher is off, so the update happens once it is on.
    return m_SharedData->needsBatchUpdate && IsSRPBatcherActive() && m_SharedData->shader &&
           m_SharedData->shader->GetBatching().isAnyCompatible;
}

static void UpdateConstantBuffer(GfxDevice& device, const ShaderBatching& batching, SharedMaterialData& data)
{
    const size_t size = batching.HasMaterialBuffer() ? size_t(batching.materialBufferSize) : 0;
    // A buffer of another size can't be reused. If 64 bytes become 96, the old one is released and
    // the pointer set to null, so a new one is created below. A size of 0 just releases it.
    if (data.constantBuffer && data.constantBuffer->GetDesc().size != size)
        RenderBufferManager::ReleaseGraphicsBufferDeferred(std::exchange(data.constantBuffer, nullptr));
    if (size == 0)
        return;
    // Starts as zeros, so bytes that no property fills have a defined value.
    dynamic_array<uint8_t> values(size, 0, kMemTempAlloc);
    PackMaterialValues(batching, *data.properties, values.data());
    if (data.constantBuffer)
        return device.UpdateBufferImmediate(data.constantBuffer, values.data(), 0);
    data.constantBuffer =
        device.CreateBuffer({.size = size, .target = kGfxBufferConstant, .mode = kGfxBufferModeDiscard});
    device.UpdateBuffer(data.constantBuffer, values.data(), 0);
}

void Material::UpdateBatchData()
{
    SharedMaterialData& data = GetWritableSharedData(); // a copy, if others draw with the present data
    // Has to follow GetWritableSharedData, which sets this flag; the other way round, the update
    // would repeat at every call.
    data.needsBatchUpdate = false;
    GfxDevice& device = *GetGfxDevice();
    const ShaderBatching& batching = data.shader->GetBatching();
    UpdateConstantBuffer(device, batching, data);
    data.textureIDs.clear();
    for (const ShaderBatching::Texture& texture : batching.textures)
    {
        const TexturePropertyBinding* const binding =
            FindMaterialTextureValue(*data.properties, texture.name, texture.dimension, device.GetBuiltinParams());
        const TextureID id = binding ? binding->textureID : kNoTextureID;
        // Each texture of the batching adds one ID, in the same order. A missing or freed texture
        // gets the default for its dimension, so later IDs don't move up.
        data.textureIDs.push_back(
            id == kNoTextureID || IsFreedTextureID(id) ? GetDefaultTextureIDForDimension(texture.dimension) : id);
    }
}

const SharedMaterialData& Material::GetSharedMaterialData()
{
    EnsureBuilt();
    // Stacks and hashes come before the batch data, since both go through GetWritableSharedData
    // and so ask for a new batch update.
    if (m_SharedData->textureStacks.NeedsUpdate())
    {
        SharedMaterialData& data = GetWritableSharedData();
        data.textureStacks.Update(data, GetName());
    }
    UpdateHashesIfNeeded();
    if (NeedsBatchUpdate())
        UpdateBatchData();
    return *m_SharedData;
}

SharedMaterialData* Material::AcquireSharedMaterialData()
{
    // The caller owns this reference and must release it. While it is held, changes to the
    // material go to a copy.
    GetSharedMaterialData().AddRef();
    return m_SharedData;
}

bool Material::IsReadyForRendering() const
{
    // Changes nothing itself: a pending build, hash, texture, batch or stack update just makes the
    // answer false.
    return m_SharedData->isBuilt && !m_SharedData->needsUpdate && !m_SharedData->hasLostTextures &&
           !NeedsBatchUpdate() && !m_SharedData->textureStacks.NeedsUpdate();
}

const SharedMaterialData* Material::GetSharedMaterialDataIfReady() const
{
    return IsReadyForRendering() ? m_SharedData : nullptr;
}
