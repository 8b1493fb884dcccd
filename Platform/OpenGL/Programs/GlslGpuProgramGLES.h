#pragma once

#include "Platform/OpenGL/Programs/GlslCompiler.h"
#include "Platform/OpenGL/Programs/GlslReflection.h"
#include "Runtime/Math/Matrix4x4f.h"

class GfxDeviceGLES;

/// A shader's program: all stages out of one text, linked. The device makes it current, gives it the values that the
/// shader system has prepared, and before each draw sends on those that have changed:
///
///     program.SelectInstancedVariant(instanceCount);
///     program.ApplyGpuProgram(image, true);
///     program.FlushUniforms();
///
/// Texts that keep the values of many instances in an array are linked again for each length that is asked for. Shader
/// parameters know the places of the first; the others are told by name.
class GlslGpuProgramGLES final : public GpuProgram
{
public:
    /// Look at IsSupported() afterwards: what is wrong with the text is in the log.
    GlslGpuProgramGLES(GfxDeviceGLES& device, core::string_ref source, GpuProgramCreationRecord& record);
    ~GlslGpuProgramGLES() override;

    bool HasStage(ShaderType type) const override { return type < kShaderTypeCount && m_HasStage[type]; }
    /// The primitives that a geometry stage reads. Programs without one take any.
    GfxPrimitiveType GetGeometryInput() const { return m_GeometryInput; }

    /// Makes the variant current whose arrays have this length; 0 stands for the usual length.
    void SelectInstancedVariant(uint32_t arraySize);

    /// Takes an image of values, as GpuProgramParameters describes it, and binds the textures and buffers in it.
    /// Without `bindsBuffers` the constant buffers stay where they are bound.
    void ApplyGpuProgram(const uint8_t* image, bool bindsBuffers);

    bool ReadsPerDrawMatrix(BuiltinPerDrawMatrix matrix) const
    {
        return m_Variants[m_Current].locations.perDrawMatrices[matrix].location >= 0;
    }
    /// Does nothing when the program doesn't read the matrix.
    void SetPerDrawMatrix(BuiltinPerDrawMatrix matrix, const Matrix4x4f& value);
    /// Sends what has changed since the last call for this variant.
    void FlushUniforms();

    void SetName(const char* name);

private:
    /// One linked program. Variants are sorted by their key, the length of their arrays. The first one has the key 0.
    struct Variant
    {
        uint32_t key = 0;
        GLuint program = 0;
        uint64_t flushStamp = 1;
        GlslUniformLocations locations;
    };
    /// A loose value as it was given last.
    struct CachedValue
    {
        uint64_t stamp;  ///< 0: nobody has set it yet
        uint32_t offset; ///< in m_Values
    };

    bool Create(core::string_ref source, bool isInstanced);
    void SplitStages(core::string_ref source);
    void FindArraySizes();
    GlslStages GetStagesForArraySize(uint32_t size) const;
    bool LinkFirst(bool isInstanced, GlslProgramInfo& info);
    bool Compile(const GlslStages& stages, GlslProgramInfo& info);
    void DeclareVariableArrays();
    void InitUniformCache();
    void BindVariant();
    void LabelVariant(const Variant& variant);
    void FindVariant(uint32_t key);
    void SetLooseValue(uint32_t index, const void* data, size_t wordCount);
    void SendValue(GLint location, const GpuProgramParameters::ValueParameter& parameter, const uint32_t* words);

    GfxDeviceGLES& m_Device;
    GLApi& m_Api;
    core::string m_Name{kMemShader};
    bool m_HasStage[kShaderTypeCount] = {};
    bool m_HasOwnLocations = false;
    GfxPrimitiveType m_GeometryInput = kPrimitiveInvalid;
    uint32_t m_PatchVertices = 0;
    uint32_t m_ClipDistances = 0;

    dynamic_array<Variant> m_Variants{kMemShader};
    uint32_t m_Current = 0;

    // The text for further variants. Without array sizes in it there are none.
    GlslStages m_Stages;
    dynamic_array<size_t> m_ArraySizes[kGLStageCompute]; ///< where they stand in each stage
    bool m_HasArraySizes = false;
    uint32_t m_FirstArraySize = 0;
    GlslUniformSources m_Sources;

    dynamic_array<CachedValue> m_Cache{kMemShader}; ///< of the parameters' loose values, in their order
    dynamic_array<uint32_t> m_Values{kMemShader};
    uint64_t m_Stamp = 1; ///< counts the flushes, which soon are too many for 32 bits
};
