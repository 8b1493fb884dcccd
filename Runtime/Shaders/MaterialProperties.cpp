/*
 * Sets, reads, blends and copies the property values of a material. Values live in two places: the
 * saved properties, where the setters here only change entries that exist, and the sheet in the
 * shared data, which can also take other names. A setter changes the saved entry if its kind has
 * one, then goes through WriteRuntime, which builds the sheet, makes the shared data this
 * material's own and marks it when the property helps to choose state objects. Most getters read
 * the sheet, though GetTexture reads the saved entries. The copying methods carry over both places
 * before keywords and settings.
 */
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

// WriteTexture hands each of these three formats to LogError with the property name alone, so each
// must keep exactly one %s.
static constexpr char kSetTextureOfStack[] =
    "SetTexture called on property '%s' which is part of a stack. Stack values cannot be set at run-time.";
static constexpr char kSetRenderTextureOfStack[] =
    "SetRenderTexture called on property '%s' which is part of a stack. Stack values cannot be with render textures.";
static constexpr char kSetSecondaryTextureOfStack[] = "SetSecondaryIdTexture called on property '%s' which is part of "
                                                      "a stack. Stack values cannot be set through "
                                                      "SetSecondaryIdTexture.";

// --- Writing ---

/// Only changes what is stored already.
template <class T>
void Material::SetSaved(QuarnPropertySheet::Map<T>& map, FastPropertyName name, const T& value)
{
    // A name without a saved entry is skipped: no entry is added and no change is reported, so the
    // value then lives in the runtime sheet alone.
    if (const auto found = map.find(name); found != map.end())
    {
        found->second = value;
        ReportObjectChanged(this);
    }
}

// Every setter ends here. `write` gets the sheet and is called once, before this method returns,
// so the setters' lambdas can capture their arguments by reference.
template <class Write>
void Material::WriteRuntime(FastPropertyName name, const Write& write)
{
    // Has to come before the write: BuildProperties fills the sheet from the shader's defaults and
    // the saved values, and would overwrite what was written earlier.
    EnsureBuilt();
    // If others hold the same shared data, this first makes a copy, so their values stay as they
    // are. It also sets needsBatchUpdate, which is how a plain value reaches the constant buffer
    // without MarkForUpdate.
    write(*GetWritableSharedData().properties);
    OnPropertyChanged(name);
}

/// Some values choose the state objects that passes are drawn with.
void Material::OnPropertyChanged(FastPropertyName name)
{
    const Shader* const shader = m_Shader;
    // A sheet that is still not built needs no mark, since BuildProperties works out the hashes
    // itself when it succeeds.
    if (!shader || !shader->GetRuntimeShader() || !m_SharedData->isBuilt)
        return;
    const dynamic_array<FastPropertyName>& names = shader->GetRuntimeShader()->GetStateProperties();
    // The state properties feed the stateKey that UpdateKeywordsAndHashes computes. For other
    // names the hashes stay valid, so they aren't computed again.
    if (contains(names, name))
        MarkForUpdate();
}

void Material::SetFloat(FastPropertyName name, float value)
{
    SetSaved(m_SavedProperties.m_Floats, name, value);
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetFloat(name, value); });
}

void Material::SetInt(FastPropertyName name, int32_t value)
{
    SetSaved(m_SavedProperties.m_Ints, name, value);
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetInt(name, value); });
}

/// Gives the name without the "_ST" at its end; none when it has another end.
static FastPropertyName GetTiledTexture(FastPropertyName name)
{
    constexpr core::string_ref kSuffix = "_ST";
    const core::string_ref text = name.GetName();
    // The length is compared first, because the subtraction is unsigned and would wrap around for
    // a name shorter than the suffix.
    if (text.size() < kSuffix.size() || text.substr(text.size() - kSuffix.size()) != kSuffix)
        return FastPropertyName();
    // "_MainTex_ST" has 11 characters, so the first 11 - 3 = 8 are kept, which gives "_MainTex".
    // The part is copied into a string because a piece of a longer text has no terminating zero of
    // its own.
    return FastPropertyName(core::string(text.substr(0, text.size() - kSuffix.size()), kMemTempAlloc).c_str());
}

void Material::SetColor(FastPropertyName name, const ColorRGBAf& color)
{
    // A saved color wins over the suffix. Otherwise a name such as "_MainTex_ST" is taken as the
    // tiling of "_MainTex": the color (2, 3, 0.5, 0) becomes scale (2, 3) and offset (0.5, 0),
    // which also updates the saved texture entry.
    if (m_SavedProperties.m_Colors.contains(name))
        SetSaved(m_SavedProperties.m_Colors, name, color);
    else if (const FastPropertyName texture = GetTiledTexture(name); texture != FastPropertyName())
        SetTextureScaleAndOffset(texture, {color.r, color.g}, {color.b, color.a});
    // Runs after either branch and also when neither applies, so the sheet has the vector under
    // the given name in all cases.
    SetVector(name, {color.r, color.g, color.b, color.a});
}

void Material::SetColorComponent(FastPropertyName name, uint32_t component, float value)
{
    // Components 0 to 3 are r, g, b and a. A larger number is ignored, as indexing from r would
    // write past the color.
    if (component > 3)
        return;
    // The component is reached by counting on from r, which relies on the four floats lying one
    // after another in ColorRGBAf: component 2 is b.
    if (const auto found = m_SavedProperties.m_Colors.find(name); found != m_SavedProperties.m_Colors.end())
    {
        (&found->second.r)[component] = value;
        ReportObjectChanged(this);
    }
    WriteRuntime(name, [&](ShaderPropertySheet& sheet)
                 { sheet.SetVectorComponent(name, component, value, Vector4f::kZero); });
}

void Material::SetVector(FastPropertyName name, const Vector4f& value)
{
    // Changes the sheet alone: no saved color is touched and no change is reported. SetColor does
    // the saving before it calls SetVector.
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetVector(name, value); });
}

void Material::SetMatrix(FastPropertyName name, const Matrix4x4f& value)
{
    // Matrices, like the arrays and buffers below, are written to the sheet without a saved entry.
    // They don't come back from the saved properties after ClearRuntimeProperties.
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetMatrix(name, value); });
}

void Material::SetArray(FastPropertyName name, ShaderPropertyType type, const void* data, uint32_t count)
{
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetArray(name, type, data, count); });
}

void Material::SetBuffer(FastPropertyName name, GfxBufferID buffer)
{
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetBuffer(name, buffer); });
}

void Material::SetGraphicsBuffer(FastPropertyName name, const GraphicsBuffer* buffer)
{
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetBuffer(name, buffer); });
}

void Material::SetConstantBuffer(FastPropertyName name, const ConstantBufferBinding& binding)
{
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetConstantBuffer(name, binding); });
}

void Material::SetConstantGraphicsBuffer(FastPropertyName name, const GraphicsBuffer* buffer, uint32_t offset,
                                         uint32_t size)
{
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetConstantBuffer(name, buffer, offset, size); });
}

// The common path of the three texture setters, which differ in the message for stacks and in what
// they write to the sheet. The saved entry stores just the texture, so a render texture's element
// or its use as a secondary texture is known to the sheet alone.
template <class Write>
void Material::WriteTexture(FastPropertyName name, const Texture* texture, const char* stackError, const Write& write)
{
    if (const Shader* const shader = m_Shader; shader && shader->GetTextureStacks().IsLayerProperty(name))
        LogError(stackError, name.GetName());
    auto& saved = m_SavedProperties.m_TexEnvs;
    // Setting the texture that is already saved reports no change and leaves the streaming manager
    // alone, but the sheet is still written below.
    if (const auto found = saved.find(name); found != saved.end() && found->second.m_Texture != PPtr<Texture>(texture))
    {
        found->second.m_Texture = texture;
        ReportObjectChanged(this);
        // The manager is given the material and not the texture, so the saved entry must have its
        // new value before this call.
        GetTextureStreamingManager().MaterialTextureChanged(*this);
    }
    // No saved entry refers to such a texture, so its asset is remembered separately.
    // ForgetTextures leaves the IDs of remembered textures in the sheet.
    if (!saved.contains(name)) // the shader doesn't declare it
        RememberTextureAsset(texture);
    WriteRuntime(name, write);
}

void Material::SetTexture(FastPropertyName name, const Texture* texture)
{
    WriteTexture(name, texture, kSetTextureOfStack,
                 [&](ShaderPropertySheet& sheet) { sheet.SetTexture(name, texture); });
}

void Material::SetRenderTexture(FastPropertyName name, const RenderTexture* texture, RenderTextureSubElement element)
{
    WriteTexture(name, texture, kSetRenderTextureOfStack,
                 [&](ShaderPropertySheet& sheet) { sheet.SetRenderTexture(name, texture, element); });
}

void Material::SetSecondaryTexture(FastPropertyName name, const RenderTexture* texture)
{
    WriteTexture(name, texture, kSetSecondaryTextureOfStack,
                 [&](ShaderPropertySheet& sheet) { sheet.SetSecondaryTexture(name, texture); });
}

void Material::SetTextureScaleAndOffset(FastPropertyName name, const Vector2f& scale, const Vector2f& offset)
{
    auto& saved = m_SavedProperties.m_TexEnvs;
    if (const auto found = saved.find(name); found != saved.end())
    {
        // std::exchange stores the new scale and returns the old one, so the manager hears of real
        // changes only: going from (1, 1) to (2, 2) notifies it, and setting (2, 2) again doesn't.
        // A new offset alone doesn't notify it either.
        if (std::exchange(found->second.m_Scale, scale) != scale)
            GetTextureStreamingManager().MaterialTextureChanged(*this);
        found->second.m_Offset = offset;
        ReportObjectChanged(this);
    }
    WriteRuntime(name, [&](ShaderPropertySheet& sheet) { sheet.SetTextureScaleOffset(name, scale, offset); });
}

void Material::SetTextureScale(FastPropertyName name, const Vector2f& scale)
{
    // Scale and offset are written as a pair, so the present offset, in z and w, is read first and
    // passed back. With (1, 1, 0.5, 0) present, a scale of (2, 2) gives (2, 2, 0.5, 0). An unknown
    // name is read as offset 0.
    const Vector4f present = GetTextureScaleAndOffset(name);
    SetTextureScaleAndOffset(name, scale, {present.z, present.w});
}

void Material::SetTextureOffset(FastPropertyName name, const Vector2f& offset)
{
    // The mirror image of SetTextureScale: x and y hold the scale that is kept.
    const Vector4f present = GetTextureScaleAndOffset(name);
    SetTextureScaleAndOffset(name, {present.x, present.y}, offset);
}

void Material::SetTextureScaleOffsetComponent(FastPropertyName name, uint32_t component, float value)
{
    // Components 0 and 1 are the scale's x and y, and 2 and 3 the offset's. Larger numbers change
    // nothing.
    if (component > 3)
        return;
    auto& saved = m_SavedProperties.m_TexEnvs;
    if (const auto found = saved.find(name); found != saved.end())
    {
        // Component 3 isn't below 2, so it picks the offset, and 3 % 2 = 1 picks its y.
        Vector2f& half = component < 2 ? found->second.m_Scale : found->second.m_Offset;
        (component % 2 ? half.y : half.x) = value;
        // As in SetTextureScaleAndOffset, the offset is of no concern to streaming. Here the old
        // scale isn't compared, so an equal value notifies the manager too.
        if (component < 2)
            GetTextureStreamingManager().MaterialTextureChanged(*this);
        ReportObjectChanged(this);
    }
    WriteRuntime(name,
                 [&](ShaderPropertySheet& sheet) { sheet.SetTextureScaleOffsetComponent(name, component, value); });
}

// --- Reading ---

ShaderProperty Material::FindRuntime(FastPropertyName name, ShaderPropertyType type) const
{
    // Even a const getter can therefore build the sheet or bring back lost textures.
    EnsureBuilt();
    // Name and type must both match. Otherwise the result tests as false, which the getters use to
    // choose their fallback.
    return m_SharedData->properties->FindProperty(name, type);
}

void Material::ReportMissing(const char* kind, FastPropertyName name) const
{
    // Stays quiet when the shader is missing or unsupported. The test also protects
    // m_Shader->GetName() below, which needs a shader.
    if (!ShaderMissingOrUnsupported())
        LogErrorObject(GetInstanceID(), "Material '%s' with Shader '%s' doesn't have %s property '%s'", GetName(),
                       m_Shader->GetName(), kind, name.GetName());
}

float Material::GetFloat(FastPropertyName name) const
{
    if (const ShaderProperty property = FindRuntime(name, kShaderPropFloat))
        return property.GetFloat();
    ReportMissing("a float or range", name);
    return 0;
}

int32_t Material::GetInt(FastPropertyName name) const
{
    if (const ShaderProperty property = FindRuntime(name, kShaderPropInt))
        return *static_cast<const int32_t*>(property.data);
    ReportMissing("an int", name);
    return 0;
}

ColorRGBAf Material::GetColor(FastPropertyName name) const
{
    // The sheet keeps colors as vectors, since SetColor writes them through SetVector; r, g, b and
    // a come back from x, y, z and w.
    if (const ShaderProperty property = FindRuntime(name, kShaderPropVector))
    {
        const Vector4f value = property.GetVector();
        return {value.x, value.y, value.z, value.w};
    }
    ReportMissing("a color", name);
    return {0, 0, 0, 0};
}

Matrix4x4f Material::GetMatrix(FastPropertyName name) const
{
    if (const ShaderProperty property = FindRuntime(name, kShaderPropMatrix))
        return *static_cast<const Matrix4x4f*>(property.data);
    // The fallback is the identity and not zeros, so a transform with it changes nothing.
    ReportMissing("a matrix", name);
    return Matrix4x4f::identity;
}

Texture* Material::GetTexture(FastPropertyName name) const
{
    // Asks the saved entries and not the sheet, so nothing is built. An entry without a texture
    // gives null silently, while a name without an entry is reported as well.
    const auto found = m_SavedProperties.m_TexEnvs.find(name);
    if (found != m_SavedProperties.m_TexEnvs.end())
        return found->second.m_Texture;
    ReportMissing("a texture", name);
    return nullptr;
}

Vector4f Material::GetTextureScaleAndOffset(FastPropertyName name) const
{
    constexpr Vector4f kUntiled(1, 1, 0, 0);
    // The sheet goes first because it may hold tiling that was never saved. A texture's value
    // carries the name of its tiling vector, so a second lookup finds the numbers: scale in x and
    // y, offset in z and w.
    if (const ShaderProperty texture = FindRuntime(name, kShaderPropTexture))
    {
        const FastPropertyName scaleOffset = static_cast<const TexturePropertyValue*>(texture.data)->scaleOffset;
        const ShaderProperty tiling = FindRuntime(scaleOffset, kShaderPropVector);
        return tiling ? *static_cast<const Vector4f*>(tiling.data) : kUntiled;
    }
    // Reached when the sheet lacks the texture, for example because there was no runtime shader to
    // build it from.
    const auto found = m_SavedProperties.m_TexEnvs.find(name);
    if (found != m_SavedProperties.m_TexEnvs.end())
    {
        const QuarnTexEnv& value = found->second;
        return {value.m_Scale.x, value.m_Scale.y, value.m_Offset.x, value.m_Offset.y};
    }
    ReportMissing("a texture", name);
    return kUntiled;
}

GfxBufferID Material::GetBuffer(FastPropertyName name) const
{
    // A missing buffer isn't reported: callers get kNoGfxBufferID, as they do from
    // GetConstantBuffer.
    const ShaderProperty property = FindRuntime(name, kShaderPropBuffer);
    return property ? *static_cast<const GfxBufferID*>(property.data) : kNoGfxBufferID;
}

GfxBufferID Material::GetConstantBuffer(FastPropertyName name) const
{
    const ShaderProperty property = FindRuntime(name, kShaderPropConstantBuffer);
    return property ? static_cast<const ConstantBufferBinding*>(property.data)->buffer : kNoGfxBufferID;
}

// --- What there is ---

const ShaderPropertySheet& Material::GetProperties() const
{
    EnsureBuilt();
    return *m_SharedData->properties;
}

void Material::Lerp(const Material& start, const Material& end, float t)
{
    EnsureBuilt();
    const ShaderPropertySheet &from = start.GetProperties(), &to = end.GetProperties();
    // Keeps t between 0 and 1: 1.7 becomes 1 and -0.2 becomes 0. NaN fails the comparison with 0
    // and so becomes 0 too. The blended values go to the sheet and aren't saved.
    GetWritableSharedData().properties->LerpProperties(from, to, t > 0 ? std::min(t, 1.0F) : 0);
    // Many values may have changed at once, so the hashes are marked without checking the names
    // against the state properties.
    MarkForUpdate();
}

bool Material::HasProperty(FastPropertyName name) const
{
    EnsureBuilt();
    return m_SharedData->properties->HasProperty(name);
}

bool Material::HasProperty(FastPropertyName name, ShaderPropertyType type) const
{
    return bool(FindRuntime(name, type));
}

dynamic_array<core::string> Material::GetPropertyNames(ShaderPropertyType type) const
{
    EnsureBuilt();
    dynamic_array<core::string> names;
    if (type >= kShaderPropTypeCount) // scripts can make any number into a kind
        return names;
    // Companion entries are listed too, unlike in CopyPropertiesFromMaterial, which passes over
    // them.
    for (uint32_t i = 0; i < m_SharedData->properties->GetPropertyCount(type); ++i)
        names.emplace_back(m_SharedData->properties->GetProperty(i, type).name.GetName());
    return names;
}

dynamic_array<FastPropertyName> Material::GetTexturePropertyNames() const
{
    dynamic_array<FastPropertyName> names;
    // Taken from the saved entries, which outlive a change of shader, so names that the present
    // shader doesn't declare can be among them.
    for (const auto& [name, value] : m_SavedProperties.m_TexEnvs)
        names.push_back(name);
    return names;
}

FastPropertyName Material::GetFirstPropertyNameByAttribute(uint32_t flags) const
{
    // Only searches for exactly one of these two flags are cached; any other value, or a
    // combination, searches the shader each time.
    std::optional<FastPropertyName>* const cached = flags == SerializedProperty::kFlagMainTexture
                                                        ? &m_MainTextureProperty
                                                    : flags == SerializedProperty::kFlagMainColor ? &m_MainColorProperty
                                                                                                  : nullptr;
    // The optional tells "not searched yet" from "searched and found nothing", so a shader without
    // such a property isn't searched again. BuildProperties resets both caches.
    if (cached && *cached)
        return **cached;
    FastPropertyName name;
    // Stops at the first property that has any of the flags, so the shader's order decides between
    // several.
    if (const Shader* const shader = m_Shader)
        for (uint32_t i = 0; i < shader->GetPropertyCount() && name == FastPropertyName(); ++i)
            if (const SerializedProperty& property = shader->GetPropertyInfo(i); property.m_Flags & flags)
                name = FastPropertyName(property.m_Name.c_str());
    if (cached)
        *cached = name;
    return name;
}

// --- Copying ---

void Material::CopyPropertiesFromMaterial(Material& source)
{
    if (&source == this)
        return;
    source.EnsureBuilt();
    // Must come before BuildProperties, which assigns the saved values to the new sheet.
    m_SavedProperties = source.m_SavedProperties;
    GetTextureStreamingManager().MaterialTextureChanged(*this);
    BuildProperties(); // adds the properties that only our own shader has
    // Fetched after BuildProperties, which may have exchanged m_SharedData for a copy.
    SharedMaterialData& data = GetWritableSharedData();
    for (uint32_t type = 0; type < kShaderPropTypeCount; ++type) // also those that the source doesn't save
        for (uint32_t i = 0; i < source.m_SharedData->properties->GetPropertyCount(ShaderPropertyType(type)); ++i)
        {
            // Properties that our own shader doesn't declare are copied too, which is the
            // difference from CopyMatchingRuntimeValues.
            const ShaderProperty property = source.m_SharedData->properties->GetProperty(i, ShaderPropertyType(type));
            if (!property.isCompanion && type == kShaderPropTexture)
                data.properties->CopyTextureFrom(property.name, *source.m_SharedData->properties);
            else if (!property.isCompanion)
                data.properties->CopyProperty(*source.m_SharedData->properties, property.name,
                                              ShaderPropertyType(type));
        }
    // BuildProperties computed the hashes before the loop changed the values, so they have to be
    // computed again.
    MarkForUpdate();
    CopySettingsFromOther(source);
}

bool Material::CopyMatchingRuntimeValues(Material& source)
{
    EnsureBuilt();
    source.EnsureBuilt();
    const ShaderPropertySheet& from = *source.m_SharedData->properties;
    // If both materials share their data, this gives us a copy of our own, while `from` still
    // refers to the data that the source keeps.
    ShaderPropertySheet& to = *GetWritableSharedData().properties;
    bool hasCopied = false;
    for (uint32_t i = 0; i < kShaderPropTypeCount; ++i)
    {
        const ShaderPropertyType type = ShaderPropertyType(i);
        for (uint32_t place = 0; place < from.GetPropertyCount(type); ++place)
        {
            const FastPropertyName name = from.GetProperty(place, type).name;
            // The type counts as well as the name: a float isn't copied to an int of the same
            // name.
            if (!to.FindProperty(name, type))
                continue;
            if (type == kShaderPropTexture)
                to.CopyTextureFrom(name, from);
            else
                to.CopyProperty(from, name, type);
            hasCopied = true;
        }
    }
    return hasCopied;
}

void Material::CopyMatchingPropertiesFromMaterial(Material& source)
{
    if (&source == this)
        return;
    if (m_SavedProperties.CopyMatchingFrom(source.m_SavedProperties) > 0)
    {
        GetTextureStreamingManager().MaterialTextureChanged(*this);
        ReportObjectChanged(this);
    }
    // Done apart from the saved values, since the sheets can hold matching properties that neither
    // material saves.
    if (CopyMatchingRuntimeValues(source))
        MarkForUpdate();
    // Keywords and settings are taken over even when no property matched.
    CopyKeywordsFromMaterial(source);
    SetDoubleSidedGI(source.m_DoubleSidedGI);
    SetEnableInstancingVariants(source.m_EnableInstancingVariants);
    SetCustomRenderQueue(source.m_CustomRenderQueue);
    SetLightmapFlags(source.m_LightmapFlags);
}
