#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"
#include "Runtime/Shaders/Materials/QuarnPropertySheet.h"

#include <optional>
#include <span>

class GraphicsBuffer;
class RenderTexture;
class Shader;
class SharedMaterialData;
class Texture;
struct GlobalShaderProperties;

/// Names textures that were baked to be streamed together: the shader's stack of the same place.
struct BuildTextureStackReference
{
    static const char* GetTypeString() { return "BuildTextureStackReference"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(groupName, "groupName");
        transfer.Transfer(itemName, "itemName");
    }

    core::string groupName;
    core::string itemName;
};

/// A shader with the values of its properties, the keywords that choose among its variants, and settings for drawing.
///
///     Material* material = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
///     material->SetColor(FastPropertyName("_Color"), color);
///     material->SetPass(0);
///
/// It belongs to the main thread. Others draw with its SharedMaterialData, which stays as it is while they hold it.
///
/// Every value has two places. The saved ones are stored, and may be for other shaders, too. The shared data have
/// exactly the properties of the present shader: they are built from the saved ones when somebody asks for them first.
/// Setters write to both, but never add a saved value.
class Material : public NamedObject
{
    DECLARE_NATIVE_CLASS(Material, NamedObject, 21)
    DECLARE_OBJECT_TRANSFER()

public:
    Material(MemLabelId label, ObjectCreationMode mode);

    static void CleanupClass();

    // Material.cpp: life

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    size_t GetRuntimeMemorySize() const override;

    /// The material is named after its shader.
    static Material* CreateMaterial(Shader& shader, uint32_t hideFlags);
    static Material* CreateMaterialCopy(const Material& source, uint32_t hideFlags);
    /// The object's own copy of the material, or of the default one: the source itself when it is that already. Unless
    /// `quiet`, the log warns while the game is not playing. Null when there is no default.
    static Material* InstantiateForOwner(Material* source, const Object& owner, bool quiet);
    /// The object that it was instantiated for; 0 when anybody may use it.
    int32_t GetOwnerInstanceID() const { return m_OwnerInstanceID; }
    /// Copies keywords, tags, the passes that are left out, and how it is drawn; no values.
    void CopySettingsFromOther(Material& source);
    /// A checksum of all that is stored, by which equal materials are known.
    uint32_t ComputeCRC() const;

    // MaterialDefaults.cpp: the engine's own. Null when there is no shader for them.

    static Material* GetDefaultMaterial();       ///< for objects that nobody gave one
    static Material* GetDefaultMaterialIfMade(); ///< for jobs, which hold the object registry
    static Material* GetDefaultParticleMaterial();
    static Material* GetDefaultLineMaterial();
    static Material* GetDefaultTerrainMaterial();
    static Material* GetStencilWriteMaterial();

    // MaterialRuntime.cpp: what is drawn with

    /// The error shader when it has none. Null when there is no error shader either.
    Shader* GetShader() const;
    int32_t GetShaderInstanceID() const { return m_Shader.GetInstanceID(); }
    /// Keeps the saved values and the names of the keywords. The render queue becomes the shader's.
    void SetShader(Shader* shader);
    /// If this is true, nobody is told about missing properties.
    bool ShaderMissingOrUnsupported() const;

    /// The data are up to date. Take a reference to keep them: see AcquireSharedMaterialData.
    const SharedMaterialData& GetSharedMaterialData();
    /// Returns null while something must be worked out first, which only the main thread can do.
    const SharedMaterialData* GetSharedMaterialDataIfReady() const;
    /// The caller gets a reference.
    SharedMaterialData* AcquireSharedMaterialData();
    bool IsReadyForRendering() const;
    /// Data that the caller may change, as long as nobody else can look at them.
    SharedMaterialData& GetWritableSharedData();

    /// Called when a shader goes. Its materials take the error shader.
    static void DetachShaderFromAllMaterials(const Shader& shader);
    /// Called when textures have gone. Shaders get their defaults in place of those; the numbers are sorted.
    static void ForgetTextures(const dynamic_array<TextureID>& textures);
    /// Called when shaders have got more keywords.
    static void ResizeAllKeywordStates();

    // MaterialProperties.cpp. Values of missing properties are 0, and the log names these properties.

    void SetFloat(FastPropertyName name, float value);
    void SetInt(FastPropertyName name, int32_t value);
    /// "_MainTex_ST" may stand for the tiling of "_MainTex".
    void SetColor(FastPropertyName name, const ColorRGBAf& color);
    void SetColorComponent(FastPropertyName name, uint32_t component, float value);
    void SetVector(FastPropertyName name, const Vector4f& value); ///< is not saved
    void SetMatrix(FastPropertyName name, const Matrix4x4f& value);
    void SetArray(FastPropertyName name, ShaderPropertyType type, const void* data, uint32_t count);
    void SetBuffer(FastPropertyName name, GfxBufferID buffer);
    void SetGraphicsBuffer(FastPropertyName name, const GraphicsBuffer* buffer);
    void SetConstantBuffer(FastPropertyName name, const ConstantBufferBinding& binding);
    void SetConstantGraphicsBuffer(FastPropertyName name, const GraphicsBuffer* buffer, uint32_t offset, uint32_t size);
    void SetTexture(FastPropertyName name, const Texture* texture);
    void SetRenderTexture(FastPropertyName name, const RenderTexture* texture, RenderTextureSubElement element);
    /// Sets the depth of a render texture that has colours as well.
    void SetSecondaryTexture(FastPropertyName name, const RenderTexture* texture);
    void SetTextureScaleAndOffset(FastPropertyName name, const Vector2f& scale, const Vector2f& offset);
    void SetTextureScale(FastPropertyName name, const Vector2f& scale);
    void SetTextureOffset(FastPropertyName name, const Vector2f& offset);
    /// Components 0 and 1 are the scale, 2 and 3 the offset.
    void SetTextureScaleOffsetComponent(FastPropertyName name, uint32_t component, float value);

    float GetFloat(FastPropertyName name) const;
    int32_t GetInt(FastPropertyName name) const;
    ColorRGBAf GetColor(FastPropertyName name) const;
    Matrix4x4f GetMatrix(FastPropertyName name) const;
    Texture* GetTexture(FastPropertyName name) const;
    Vector4f GetTextureScaleAndOffset(FastPropertyName name) const; ///< the scale, then the offset
    GfxBufferID GetBuffer(FastPropertyName name) const;
    GfxBufferID GetConstantBuffer(FastPropertyName name) const;

    /// Everything that the material is drawn with. The reference holds until something changes.
    const ShaderPropertySheet& GetProperties() const;
    /// Only the properties that are stored with the material.
    const QuarnPropertySheet& GetSavedProperties() const { return m_SavedProperties; }
    bool HasProperty(FastPropertyName name) const;
    bool HasProperty(FastPropertyName name, ShaderPropertyType type) const;
    dynamic_array<core::string> GetPropertyNames(ShaderPropertyType type) const;
    /// Also has the names of textures that the shader does not read.
    dynamic_array<FastPropertyName> GetTexturePropertyNames() const;
    /// The first declared property with one of these flags; none when there is none. See SerializedProperty.
    FastPropertyName GetFirstPropertyNameByAttribute(uint32_t flags) const;

    /// Copies all values and settings. The shader stays.
    void CopyPropertiesFromMaterial(Material& source);
    /// Sets its numbers and colours to values between those of the two materials. They are not saved.
    void Lerp(const Material& start, const Material& end, float t);
    /// Copies the values of properties that both have.
    void CopyMatchingPropertiesFromMaterial(Material& source);

    // MaterialKeywords.cpp. Keywords that the shader doesn't know are kept by their names, and count as off.

    void EnableKeyword(core::string_ref name);
    void DisableKeyword(core::string_ref name);
    bool IsKeywordEnabled(core::string_ref name) const;
    // Keywords are given by their numbers in the shader's own space. Those that it doesn't have are ignored, and count
    // as off.
    void SetLocalKeyword(uint32_t keyword, bool enabled);
    bool IsLocalKeywordEnabled(uint32_t keyword) const;
    dynamic_array<core::string> GetShaderKeywords() const;
    core::string GetShaderKeywordsString() const; ///< only those that the shader knows
    template <class Names>
    void SetShaderKeywords(const Names& names)
    {
        dynamic_array<core::string> copy(kMemTempAlloc);
        copy.assign(names.begin(), names.end());
        SetKeywordNames(copy);
    }
    void SetShaderKeywordsString(core::string_ref names);
    ShaderKeywordSet GetKeywordState() const;
    void SetKeywordState(const ShaderKeywordSet& keywords);

    // MaterialPasses.cpp. Passes are those of the shader's active subshader.

    static constexpr uint32_t kCannotBeSet = 0xFFFFFFFF;
    /// Lets this pass draw what comes next. Returns the ShaderChannel bits of what it reads of each vertex, or
    /// kCannotBeSet.
    uint32_t SetPass(int32_t pass);
    uint32_t SetPass(int32_t pass, GlobalShaderProperties& globalProperties, int32_t subShader);
    /// Draws with the pass of another shader. -1 stands for its active subshader.
    uint32_t SetPassWithShader(Shader& shader, int32_t pass, GlobalShaderProperties& globalProperties,
                               int32_t subShader);

    core::string GetPassName(int32_t pass) const;
    /// Returns -1 when there is none of that name. Letters match in any case.
    int32_t FindPass(core::string_ref name) const;
    int32_t GetPassCount() const;

    /// Passes are left out by the IDs of their "LightMode" tags.
    void SetShaderPassEnabled(int32_t lightModeTag, bool enabled);
    bool GetShaderPassEnabled(int32_t lightModeTag) const;

    /// The ID of the tag's value, or 0. The material's own tags go before the shader's.
    int32_t GetTagValueID(int32_t tag, bool activeSubShaderOnly) const;
    core::string GetTag(core::string_ref name, bool activeSubShaderOnly, core::string_ref missing) const;
    /// An empty value removes it.
    void SetOverrideTag(core::string_ref name, core::string_ref value);
    void SetOverrideTagByID(int32_t tag, int32_t value);

    /// The material's own, or the shader's.
    int32_t GetActualRenderQueue() const;
    /// -1 stands for the shader's.
    void SetCustomRenderQueue(int32_t queue);
    int32_t GetCustomRenderQueue() const { return m_CustomRenderQueue; }
    void SetLightmapFlags(uint32_t flags);
    uint32_t GetLightmapFlags() const { return m_LightmapFlags; }
    void SetDoubleSidedGI(bool isDoubleSided);
    bool GetDoubleSidedGI() const { return m_DoubleSidedGI; }
    void SetEnableInstancingVariants(bool enable);
    bool GetEnableInstancingVariants() const { return m_EnableInstancingVariants; }

protected:
    ~Material() override;

private:
    void InitAfterCreation(uint32_t hideFlags, core::string_ref name);
    void CopySharedDataFrom(SharedMaterialData& source);
    void ResetWithShader(Shader* shader);
    void OnShaderAssigned();
    void BuildProperties();
    void AssignTextures();
    void EnsureBuilt() const; ///< before anybody looks at the values that are drawn with
    void ClearRuntimeProperties();
    void UpdateKeywordsAndHashes(Shader* shader);
    void UpdateHashesIfNeeded();
    bool NeedsBatchUpdate() const;
    void UpdateBatchData();
    void BindSharedData(Shader* shader);
    void MarkForUpdate();

    template <class T>
    void SetSaved(QuarnPropertySheet::Map<T>& map, FastPropertyName name, const T& value);
    /// Lets `write` change one of the values that are drawn with.
    template <class Write>
    void WriteRuntime(FastPropertyName name, const Write& write);
    template <class Write>
    void WriteTexture(FastPropertyName name, const Texture* texture, const char* stackError, const Write& write);
    ShaderProperty FindRuntime(FastPropertyName name, ShaderPropertyType type) const;
    void OnPropertyChanged(FastPropertyName name);
    void ReportMissing(const char* kind, FastPropertyName name) const;
    bool CopyMatchingRuntimeValues(Material& source);

    void SetKeywordNames(const dynamic_array<core::string>& names);
    void ValidateKeywords();
    void RefreshValidKeywords();
    void SetUnknownKeyword(core::string_ref name, bool enabled);
    void CopyKeywordsFromMaterial(const Material& source);

    // Stored
    PPtr<Shader> m_Shader;
    dynamic_array<core::string> m_ValidKeywords{kMemMaterial};   ///< those that are on, by name
    dynamic_array<core::string> m_InvalidKeywords{kMemMaterial}; ///< those that the shader doesn't know
    uint32_t m_LightmapFlags = 4;
    bool m_EnableInstancingVariants = false;
    bool m_DoubleSidedGI = false;
    int32_t m_CustomRenderQueue = -1;
    QuarnPropertySheet m_SavedProperties;
    dynamic_array<BuildTextureStackReference> m_BuildTextureStacks{kMemMaterial};

    int32_t m_OwnerInstanceID = 0;
    // The results of GetFirstPropertyNameByAttribute for the present shader.
    mutable std::optional<FastPropertyName> m_MainTextureProperty;
    mutable std::optional<FastPropertyName> m_MainColorProperty;
    SharedMaterialData* m_SharedData;
};
