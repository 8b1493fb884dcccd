/*
 * Creates, copies, loads, stores and checksums materials. A new one gets its instance ID first,
 * then its shader and saved values; AwakeFromLoad binds the shared data to the shader, checks the
 * keywords and builds the values to draw with. InstantiateForOwner instead copies shared data that
 * are already built. Changes to shared data go through GetWritableSharedData, because others may
 * hold the present ones.
 */
#include "Runtime/Shaders/Material.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Camera/RenderNodes/BatchRendererGroupChangeRegistry.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/SerializeOrderedMap.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Shaders/TexturesOfSheet.h"

#include <map>

REGISTER_NATIVE_CLASS(Material, "Core", {.cleanup = &Material::CleanupClass})

Material::Material(MemLabelId label, ObjectCreationMode mode)
    : NamedObject(label, mode), m_SharedData(NewWithLabel<SharedMaterialData>(kMemMaterial, kMemMaterial))
{
}

Material::~Material()
{
    // Gives up only this material's reference; whoever else holds one keeps the data.
    m_SharedData->Release();
}

void Material::MainThreadCleanup()
{
    NamedObject::MainThreadCleanup();
    GetBatchRendererGroupChangeRegistry().NotifyReleased(kRenderResourceMaterial, GetInstanceID());
}

void Material::AwakeFromLoad(AwakeFromLoadMode mode)
{
    NamedObject::AwakeFromLoad(mode);
    // The order matters: the shared data must name the present shader before keywords are checked
    // and properties are built for it. Asking for writable data in the condition also prepares the
    // direct write to usesInstancing below.
    if (Shader* const shader = m_Shader; shader != GetWritableSharedData().shader)
        BindSharedData(shader);
    ValidateKeywords();
    // Drops values built before the load, so that BuildProperties starts from the saved ones just
    // read.
    ClearRuntimeProperties();
    m_SharedData->usesInstancing = m_EnableInstancingVariants;
    BuildProperties();
}

void Material::Reset()
{
    NamedObject::Reset();
    ResetWithShader(m_Shader);
}

/// Forgets all values, and keeps the keywords' names.
void Material::ResetWithShader(Shader* shader)
{
    ClearRuntimeProperties();
    m_SavedProperties = QuarnPropertySheet();
    // Must precede OnShaderAssigned, which gets no argument and so depends on the member.
    m_Shader = shader;
    m_EnableInstancingVariants = m_DoubleSidedGI = false;
    m_LightmapFlags = 4;
    OnShaderAssigned();
}

size_t Material::GetRuntimeMemorySize() const
{
    // A flat estimate for the object itself; the property sheet is measured. Data not yet built
    // count as 0.
    constexpr size_t kSharedDataSize = 256;
    return NamedObject::GetRuntimeMemorySize() +
           (m_SharedData->isBuilt ? kSharedDataSize + m_SharedData->properties->GetMemorySize() : 0);
}

// --- Making them ---

static Material* MakeMaterial()
{
    // The ID is assigned at once because shared data record it as their owner.
    Material* const material = NewWithLabel<Material>(kMemMaterial, kMemMaterial, kCreateObjectDefault);
    material->AllocateAndAssignInstanceID();
    return material;
}

void Material::InitAfterCreation(uint32_t hideFlags, core::string_ref name)
{
    // The caller must have set m_Shader and any saved values by now, since waking binds and builds
    // from them.
    AwakeFromLoad(kAwakeInstantiated);
    SetHideFlags(hideFlags);
    SetName(core::string(name).c_str());
}

Material* Material::CreateMaterial(Shader& shader, uint32_t hideFlags)
{
    Material* const material = MakeMaterial();
    material->m_Shader = &shader;
    material->InitAfterCreation(hideFlags, shader.GetName());
    return material;
}

Material* Material::CreateMaterialCopy(const Material& source, uint32_t hideFlags)
{
    Material* const material = MakeMaterial();
    material->m_Shader = source.m_Shader;
    // Only saved values are taken over, and the shared data are built from them. A vector set by
    // SetVector, which is not saved, therefore stays behind.
    material->m_SavedProperties = source.m_SavedProperties;
    material->InitAfterCreation(hideFlags, source.GetName());
    // Follows the waking, so the source's settings replace what waking set up. The cast is needed
    // for the signature; the source is only read there.
    material->CopySettingsFromOther(const_cast<Material&>(source));
    return material;
}

Material* Material::InstantiateForOwner(Material* source, const Object& owner, bool quiet)
{
    if (!source)
        source = GetDefaultMaterial();
    // Covers two cases: no default material, which returns null, and a source that already belongs
    // to this owner, which prevents a copy of a copy on repeated calls.
    if (!source || source->m_OwnerInstanceID == owner.GetInstanceID())
        return source;
    if (!quiet && !IsPlaying())
        LogErrorObject(owner.GetInstanceID(),
                       "Instantiating material due to calling renderer.material during edit mode. This will leak "
                       "materials into the scene. You most likely want to use renderer.sharedMaterial instead.");
    // Built first, so that the copied shared data contain the values to draw with. This is why the
    // new material needs no AwakeFromLoad.
    source->EnsureBuilt();
    Material* const material = MakeMaterial();
    // "Rock" becomes "Rock (Instance)", and instantiating that for another owner appends the
    // suffix again.
    material->SetName((core::string(source->GetName()) + " (Instance)").c_str());
    material->m_Shader = source->m_Shader;
    material->m_OwnerInstanceID = owner.GetInstanceID();
    material->m_SavedProperties = source->m_SavedProperties;
    material->CopySharedDataFrom(*source->m_SharedData);
    material->CopySettingsFromOther(*source);
    return material;
}

void Material::CopySharedDataFrom(SharedMaterialData& source)
{
    SharedMaterialData* const copy = NewWithLabel<SharedMaterialData>(kMemMaterial, source);
    copy->ownerInstanceID = GetInstanceID();
    // The copy is installed before the old data are released, so m_SharedData never points to data
    // already given up.
    std::exchange(m_SharedData, copy)->Release();
}

void Material::CopySettingsFromOther(Material& source)
{
    if (&source == this)
        return;
    EnsureBuilt();
    m_ValidKeywords = source.m_ValidKeywords;
    m_InvalidKeywords = source.m_InvalidKeywords;
    m_EnableInstancingVariants = source.m_EnableInstancingVariants;
    m_DoubleSidedGI = source.m_DoubleSidedGI;
    m_CustomRenderQueue = source.m_CustomRenderQueue;
    m_LightmapFlags = source.m_LightmapFlags;
    m_BuildTextureStacks = source.m_BuildTextureStacks;
    SharedMaterialData& data = GetWritableSharedData();
    data.overrideTags = source.m_SharedData->overrideTags;
    data.disabledPassTags = source.m_SharedData->disabledPassTags;
    data.usesInstancing = source.m_SharedData->usesInstancing;
    // Depends on m_BuildTextureStacks, so it must follow that assignment.
    data.textureStacks.SetStored(data, m_BuildTextureStacks);
    // An owner of 0 means that nobody has claimed the data. After CopySharedDataFrom the ID is
    // already set.
    if (data.ownerInstanceID == 0)
        data.ownerInstanceID = GetInstanceID();
    // The source may have another shader, so its split into valid and invalid names has to be
    // worked out again for this one.
    ValidateKeywords();
}

// --- Stored form ---

template <class TransferFunction>
void Material::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(8);
    transfer.Transfer(m_Shader, "m_Shader");
    const bool hasOldKeywords = transfer.IsVersionSmallerOrEqual(7);
    if (!hasOldKeywords)
    {
        transfer.Transfer(m_ValidKeywords, "m_ValidKeywords");
        transfer.Transfer(m_InvalidKeywords, "m_InvalidKeywords");
    }
    transfer.Transfer(m_LightmapFlags, "m_LightmapFlags");
    transfer.Transfer(m_EnableInstancingVariants, "m_EnableInstancingVariants");
    transfer.Transfer(m_DoubleSidedGI, "m_DoubleSidedGI");
    transfer.Align();
    transfer.Transfer(m_CustomRenderQueue, "m_CustomRenderQueue");

    // Tags are numbers only as long as the engine runs.
    std::map<core::string, core::string> tags;
    dynamic_array<core::string> disabledPasses(kMemTempAlloc);
    if constexpr (!TransferFunction::kIsReading)
    {
        for (const ShaderTagMap::Tag& tag : m_SharedData->overrideTags)
            tags.emplace(GetShaderTagName(tag.name), GetShaderTagName(tag.value));
        for (const int32_t tag : m_SharedData->disabledPassTags)
            disabledPasses.push_back(GetShaderTagName(tag));
    }
    transfer.Transfer(tags, "stringTagMap");
    transfer.Transfer(disabledPasses, "disabledShaderPasses");
    if constexpr (TransferFunction::kIsReading)
    {
        // The stored lists replace the present ones, hence the clearing before each is filled.
        SharedMaterialData& data = GetWritableSharedData();
        data.overrideTags.Clear();
        for (const auto& [name, value] : tags)
            data.overrideTags.Set(GetShaderTagID(name), GetShaderTagID(value));
        data.disabledPassTags.clear();
        for (const core::string& name : disabledPasses)
            data.disabledPassTags.push_back(GetShaderTagID(name));
    }

    // Data not yet built may leave declared properties without a saved value, so the shader's
    // defaults are added before writing. This changes m_SavedProperties itself. Without a shader
    // or its runtime part, the sheet is written as it is.
    if constexpr (TransferFunction::kIsWriting)
        if (Shader* const shader = m_SharedData->isBuilt ? nullptr : m_Shader; shader && shader->GetRuntimeShader())
            m_SavedProperties.AddMissingShaderProperties(shader->GetRuntimeShader()->GetDefaultProperties());
    transfer.Transfer(m_SavedProperties, "m_SavedProperties");
    if constexpr (TransferFunction::kIsRemapping) // shaders may read more than they declare
        TransferUsedTextures(m_SharedData->properties, transfer);
    transfer.Transfer(m_BuildTextureStacks, "m_BuildTextureStacks");

    if (!hasOldKeywords)
        return;
    // Up to version 3 the keywords were a list; versions 4 to 7 hold one string, where "A B" gives
    // the names A and B. Both land among the invalid ones, and ValidateKeywords sorts them out
    // when the material awakes.
    if (transfer.IsVersionSmallerOrEqual(3))
        transfer.Transfer(m_InvalidKeywords, "m_ShaderKeywords");
    else
    {
        core::string names(kMemTempAlloc);
        transfer.Transfer(names, "m_ShaderKeywords");
        m_InvalidKeywords.clear();
        core::Split(names, ' ', m_InvalidKeywords);
    }
}
IMPLEMENT_OBJECT_TRANSFER(Material)

uint32_t Material::ComputeCRC() const
{
    uint32_t crc = CRC32Begin();
    // Feeds the raw bytes of a value, so it suits only types without padding or pointers. Instance
    // and tag IDs go in as numbers, which makes checksums comparable only within one run.
    const auto add = [&crc](const auto& value) { crc = CRC32Update(crc, &value, sizeof(value)); };
    add(m_Shader.GetInstanceID());
    add(m_CustomRenderQueue);
    add(m_EnableInstancingVariants);
    add(m_DoubleSidedGI);
    add(m_LightmapFlags);
    add(m_SharedData->keywords.Hash());
    for (const int32_t tag : m_SharedData->disabledPassTags)
        add(tag);
    for (const ShaderTagMap::Tag& tag : m_SharedData->overrideTags)
        add(tag);
    // Texture entries go in field by field, because the texture is a reference and counts by its
    // instance ID.
    for (const auto& [name, value] : m_SavedProperties.m_TexEnvs)
    {
        add(name.index);
        add(value.m_Scale);
        add(value.m_Offset);
        add(value.m_Texture.GetInstanceID());
    }
    const auto addAll = [&](const auto& values)
    {
        for (const auto& [name, value] : values)
        {
            // The name goes in with its value, so the same number under another property changes
            // the checksum.
            add(name.index);
            add(value);
        }
    };
    addAll(m_SavedProperties.m_Ints);
    addAll(m_SavedProperties.m_Floats);
    addAll(m_SavedProperties.m_Colors);
    return CRC32End(crc);
}
