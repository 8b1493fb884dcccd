#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/Shaders/Serialize/SerializedProgram.h"
#include "Runtime/Shaders/ShaderPassType.h"
#include "Runtime/Shaders/ShaderTags.h"

#include <map>

class LocalKeywordSpace;

// A shader as files have it. A Shader reads this form, makes its RuntimeShader from it, and draws with that alone.
// Fields are called as in the files, and transferred in the order that they have here.

/// A value of the fixed-function state: the number, or what a material's property says.
struct SerializedShaderFloatValue
{
    static const char* GetTypeString() { return "SerializedShaderFloatValue"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    float val = 0.0F;
    FastPropertyName name; ///< stored as text; none: "<noninit>"
};

struct SerializedShaderVectorValue
{
    static const char* GetTypeString() { return "SerializedShaderVectorValue"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    SerializedShaderFloatValue x, y, z, w;
    FastPropertyName name; ///< of the whole vector
};

struct SerializedShaderRTBlendState
{
    static const char* GetTypeString() { return "SerializedShaderRTBlendState"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    SerializedShaderFloatValue srcBlend{1.0F};
    SerializedShaderFloatValue destBlend;
    SerializedShaderFloatValue srcBlendAlpha{1.0F};
    SerializedShaderFloatValue destBlendAlpha;
    SerializedShaderFloatValue blendOp;
    SerializedShaderFloatValue blendOpAlpha;
    SerializedShaderFloatValue colMask{15.0F};
};

struct SerializedStencilOp
{
    static const char* GetTypeString() { return "SerializedStencilOp"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    SerializedShaderFloatValue pass;
    SerializedShaderFloatValue fail;
    SerializedShaderFloatValue zFail;
    SerializedShaderFloatValue comp;
};

/// The tags are stored as a map of texts, in the order of the names.
struct SerializedTagMap
{
    static const char* GetTypeString() { return "SerializedTagMap"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    ShaderTagMap tags;
};

struct SerializedShaderState
{
    static const char* GetTypeString() { return "SerializedShaderState"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    core::string m_Name;
    SerializedShaderRTBlendState rtBlend[8]; ///< "rtBlend0" and so on
    bool rtSeparateBlend = false;            ///< else the first one holds for all targets
    SerializedShaderFloatValue zClip;
    SerializedShaderFloatValue zTest;
    SerializedShaderFloatValue zWrite;
    SerializedShaderFloatValue culling;
    SerializedShaderFloatValue conservative;
    SerializedShaderFloatValue offsetFactor;
    SerializedShaderFloatValue offsetUnits;
    SerializedShaderFloatValue alphaToMask;
    SerializedStencilOp stencilOp;
    SerializedStencilOp stencilOpFront;
    SerializedStencilOp stencilOpBack;
    SerializedShaderFloatValue stencilReadMask;
    SerializedShaderFloatValue stencilWriteMask;
    SerializedShaderFloatValue stencilRef;
    SerializedShaderFloatValue fogStart;
    SerializedShaderFloatValue fogEnd;
    SerializedShaderFloatValue fogDensity;
    SerializedShaderVectorValue fogColor;
    int32_t fogMode = -1;
    int32_t gpuProgramID = -1;
    SerializedTagMap m_Tags;
    int32_t m_LOD = 0;
    bool lighting = false;
};

struct SerializedPass
{
    static const char* GetTypeString() { return "SerializedPass"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    /// Call it after reading data that don't tell about procedural instancing: they have the channels' old numbers.
    void UpgradeLegacyChannels();

    dynamic_array<Hash128> m_EditorDataHash{kMemShader};
    dynamic_array<uint8_t> m_Platforms{kMemShader};
    /// The names of the programs' parameters, and their numbers.
    std::map<core::string, int32_t> m_NameIndices;
    int32_t m_Type = kPassTypeNormal; ///< a ShaderPassType
    SerializedShaderState m_State;
    uint32_t m_ProgramMask = 0; ///< which of the programs there are
    /// Indexed by ShaderType, and stored as "progVertex" and so on; the first one is not stored.
    SerializedProgram m_Programs[kShaderTypeCount];
    bool m_HasInstancingVariant = false;
    bool m_HasProceduralInstancingVariant = false;
    core::string m_UseName;     ///< "shader/PASS", for kPassTypeUse
    core::string m_Name;        ///< for kPassTypeGrab; the others have theirs in the state
    core::string m_TextureName; ///< for kPassTypeGrab
    SerializedTagMap m_Tags;    ///< for kPassTypeGrab; the others have theirs in the state
};

struct SerializedSubShader
{
    static const char* GetTypeString() { return "SerializedSubShader"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<SerializedPass> m_Passes{kMemShader};
    SerializedTagMap m_Tags;
    int32_t m_LOD = 0;
};

struct SerializedTextureProperty
{
    static const char* GetTypeString() { return "SerializedTextureProperty"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    core::string m_DefaultName;
    int32_t m_TexDim = kTexDimAny; ///< a TextureDimension
};

enum ShaderPropertyKind : uint32_t
{
    kPropertyColor,
    kPropertyVector,
    kPropertyFloat,
    kPropertyRange,
    kPropertyTexture,
    kPropertyInt
};

/// A property that materials of the shader have.
struct SerializedProperty
{
    static const char* GetTypeString() { return "SerializedProperty"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    // Bits of m_Flags. Scripts see them all.
    static constexpr uint32_t kFlagNonDefaultColorSpace = 0x10; ///< of a colour: kFlagGamma decides
    static constexpr uint32_t kFlagGamma = 0x20;                ///< the default value is to be converted
    static constexpr uint32_t kFlagMainTexture = 0x80;
    static constexpr uint32_t kFlagMainColor = 0x100;

    core::string m_Name;
    core::string m_Description;
    dynamic_array<core::string> m_Attributes{kMemShader};
    uint32_t m_Type = kPropertyColor; ///< a ShaderPropertyKind
    uint32_t m_Flags = 0;
    float m_DefValue[4] = {}; ///< "m_DefValue[0]" and so on. The first one's bytes are the integer of a kPropertyInt
    SerializedTextureProperty m_DefTexture;
};

struct SerializedProperties
{
    static const char* GetTypeString() { return "SerializedProperties"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<SerializedProperty> m_Props{kMemShader};
};

struct SerializedShaderDependency
{
    static const char* GetTypeString() { return "SerializedShaderDependency"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    core::string from; ///< what the shader calls it
    core::string to;   ///< a shader's name
};

struct SerializedCustomEditorForRenderPipeline
{
    static const char* GetTypeString() { return "SerializedCustomEditorForRenderPipeline"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    core::string customEditorName;
    core::string renderPipelineType;
};

struct SerializedShader
{
    static const char* GetTypeString() { return "SerializedShader"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    // Bits of m_KeywordFlags.
    static constexpr uint8_t kKeywordNotOverridable = 1;
    static constexpr uint8_t kKeywordDynamic = 2;

    /// Gives the keywords that the shader declares their numbers.
    void RegisterDeclaredKeywords(LocalKeywordSpace& space) const;
    /// Call it after reading: it gives the parameters their names, and the programs their keywords, which join the
    /// shader's space.
    void ResolveNamesAndKeywords(LocalKeywordSpace& space);
    /// Call it before writing: it does the reverse.
    void PrepareForWrite(const LocalKeywordSpace& space);

    SerializedProperties m_PropInfo;
    dynamic_array<SerializedSubShader> m_SubShaders{kMemShader};
    dynamic_array<core::string> m_KeywordNames{kMemShader};
    dynamic_array<uint8_t> m_KeywordFlags{kMemShader};
    core::string m_Name;
    core::string m_CustomEditorName;
    core::string m_FallbackName;
    dynamic_array<SerializedShaderDependency> m_Dependencies{kMemShader};
    dynamic_array<SerializedCustomEditorForRenderPipeline> m_CustomEditorForRenderPipelines{kMemShader};
    bool m_DisableNoSubshadersMessage = false;

    bool m_HasKeywordNames = true; ///< not stored: old data have their keywords among the names of the passes
};
