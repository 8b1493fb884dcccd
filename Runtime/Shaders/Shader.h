#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"
#include "Runtime/Shaders/Materials/ShaderTextureStacks.h"
#include "Runtime/Shaders/RuntimeShader/ShaderDeviceWorkQueue.h"

#include <map>

class RuntimeShader;
class ShaderBlobStore;
class ShaderPass;
class Texture;
struct SerializedProperty;
struct SerializedShader;
struct ShaderBatching;

/// The programs that the graphics device runs to draw something. Materials use a shader by its name, its properties and
/// its keywords:
///
///     Shader* shader = GetShaderNameRegistry().FindShader("Standard");
///     const RuntimeShader* runtime = shader->GetRuntimeShader();
///
/// The shader as it was stored is its parsed form; what is drawn with is the RuntimeShader made from it. The loading
/// thread makes what it can; the main thread adds what comes from other shaders. A shader that this device cannot run
/// has the error shader's runtime form.
class Shader : public NamedObject
{
    DECLARE_NATIVE_CLASS(Shader, NamedObject, 48)
    DECLARE_OBJECT_TRANSFER()

public:
    Shader(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void AwakeFromLoadThreaded() override;
    /// The stored shader's name, or, when it has none, the one that was given here.
    const char* GetName() const override;
    void SetName(const char* name) override { m_GivenName = name; }

    /// Call it for shaders that may not have awoken yet.
    void EnsureParsed();

    /// Its compiled programs for this device, while they are still to be read; null otherwise.
    ShaderBlobStore* GetBlobStore() const { return m_BlobStore; }

    /// The shader as it is stored. Changes count when it awakes the next time.
    SerializedShader& GetParsedForm() { return *m_ParsedForm; }
    /// Returns null only while there are no graphics.
    RuntimeShader* GetRuntimeShader() const { return m_RuntimeShader; }
    /// Whether the device can run it, rather than the error shader in its place.
    bool IsSupported() const { return m_RuntimeShader && m_RuntimeShader != s_ErrorRuntimeShader; }

    int32_t GetActiveSubShaderIndex() const;
    uint32_t GetPassCount() const; ///< of the active subshader
    /// Makes wrong indices those of the active subshader and of the first pass.
    void ResolvePassIndices(int32_t& subShader, int32_t& pass) const;
    /// The first whose tag has that value; -1 when there is none.
    int32_t FindSubShaderWithTag(int32_t tag, int32_t value) const;
    /// The pass that draws the shadow of an object whose other passes are of that subshader. Null when there is none.
    ShaderPass* GetShadowCasterPass(int32_t subShader, int32_t& outPass, int32_t& outSubShader) const;
    /// Copies how the same pass of another shader's active subshader blends, tests depth and uses the stencil.
    void CopyPassStateFrom(int32_t subShader, int32_t pass, const Shader& source);
    /// Whether the first pass of all writes no colors.
    bool TestFirstPassDeviceState() const;

    /// How the batcher of render pipelines draws with it: also see SubShader::GetBatching.
    const ShaderBatching& GetBatching() const { return *m_Batching; }

    /// The highest level of detail whose subshaders are used. -1 stands for the global one.
    int32_t GetMaximumLOD() const;
    void SetMaximumLOD(int32_t maximum);

    // The declared properties, in their order.

    uint32_t GetPropertyCount() const;
    int32_t FindPropertyIndex(core::string_ref name) const; ///< -1 when there is none
    const SerializedProperty& GetPropertyInfo(uint32_t index) const;

    /// The stacks of those properties whose attributes ask for them.
    const ShaderTextureStacks& GetTextureStacks() const { return m_TextureStacks; }
    /// The textures that materials have from the shader, whatever they say, by property.
    const std::map<core::string, PPtr<Texture>>& GetNonModifiableTextures() const { return m_NonModifiableTextures; }

    // Keywords.

    LocalKeywordSpace& GetKeywordSpace() { return m_KeywordSpace; }
    const LocalKeywordSpace& GetKeywordSpace() const { return m_KeywordSpace; }
    /// The keywords that global keywords, and those of `local`, turn on here.
    ShaderKeywordSet MapGlobalKeywordState(const GlobalKeywordState& state,
                                           const ShaderKeywordSet* local = nullptr) const;
    /// Adds the keywords of a shader whose passes this one uses. Shaders that have told their own keywords keep to
    /// these.
    void MergeKeywords(const dynamic_array<core::string>& names);
    /// Tells all shaders that these global keywords exist. The names are in the order of their numbers.
    static void SyncKeywordSpaces(const dynamic_array<core::string>& names);
    /// Tells all shaders that plug-ins have variants for these.
    static void RegisterExtraKeywords(const dynamic_array<core::string>& names);
    /// Any thread may call it. Threads other than the main one leave the work to HandleShaderErrors.
    static void NotifyPluginKeywordsAdded();

    // Other shaders.

    /// The shader that this one knows by a role, like "BaseMapShader". Null when there is none.
    Shader* GetDependency(core::string_ref role);
    /// Finds a shader by its name, among those that this one may use.
    Shader* FindShaderForDependency(core::string_ref name);
    /// Splits "Folder/Shader/PASS" into "Folder/Shader" and "PASS".
    static bool SplitUsePassName(core::string_ref text, core::string_ref& outShader, core::string_ref& outPass);

    // These are for all shaders.

    static int32_t GetGlobalMaximumLOD() { return s_GlobalMaximumLOD; }
    static void SetGlobalMaximumLOD(int32_t maximum);
    /// The names of the render pipelines that subshaders may be for, with commas between them.
    static const core::string& GetGlobalRenderPipeline();
    static void SetGlobalRenderPipeline(core::string_ref names);

    // The engine's own shaders. Each is loaded when it is first asked for, and null when the game hasn't got it.

    static Shader* GetErrorShader(); ///< instead of those that are missing or broken
    static Shader* GetLoadingShader();
    static Shader* GetClearShader();
    static Shader* GetErrorShaderIfLoaded() { return s_ErrorShader; }
    static Shader* GetLoadingShaderIfLoaded() { return s_LoadingShader; }

    static void LoadDefaultShaders();
    static void ClearDefaultShaders(); ///< call it when their objects are gone
    static void ReleaseErrorRuntimeShader();

    /// Call it after one of the shader's programs has failed. Any thread may call it.
    static void AddShaderWithErrors(const Shader& shader);
    /// Called once a frame for what other threads have found: these shaders do without the subshaders that cannot be
    /// drawn.
    static void HandleShaderErrors();

protected:
    ~Shader() override;

private:
    void BuildRuntimeShader();
    void FinishLoad();
    void AnalyzeBatcherCompatibility();
    void SetRuntimeShader(RuntimeShader* shader);
    void RebindParsedKeywords();
    void UpdateSubShaderSelection();

    static RuntimeShader* s_ErrorRuntimeShader; ///< of all that have none of their own
    static Shader* s_ErrorShader;
    static Shader* s_LoadingShader;
    static Shader* s_ClearShader;
    static int32_t s_GlobalMaximumLOD;

    RuntimeShader* m_RuntimeShader = nullptr;
    bool m_NeedsParse = false;              ///< the runtime form is not made yet
    bool m_WasBuiltOnLoadingThread = false; ///< it is, except for what the main thread must do
    ShaderDeviceWorkQueue m_DeviceWork;
    core::string m_GivenName;

    // The shader as it is stored. Transfers fill it.
    SerializedShader* m_ParsedForm;
    ShaderBlobStore* m_BlobStore = nullptr; ///< the compiled programs for this device; null: in memory, or none
    dynamic_array<PPtr<Shader>> m_Dependencies;
    bool m_ShaderIsBaked = false; ///< other shaders are looked for among the dependencies alone

    LocalKeywordSpace m_KeywordSpace;
    ShaderTextureStacks m_TextureStacks;
    std::map<core::string, PPtr<Texture>> m_NonModifiableTextures;
    ShaderBatching* const m_Batching;
};
