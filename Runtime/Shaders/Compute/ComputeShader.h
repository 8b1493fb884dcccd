#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Shaders/Compute/ComputeConstants.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"

struct GlobalShaderProperties;

/// Programs that compute on the graphics device without drawing. Each is a kernel, known by its number:
///
///     const int32_t kernel = shader.FindKernel("Blur");
///     shader.SetFloat(FastPropertyName("_Radius"), 2);
///     shader.SetBuffer(kernel, FastPropertyName("_Points"), points.GetID());
///     shader.Dispatch(kernel, 16, 16, 1);
///
/// All kernels share the values; textures and buffers belong to one kernel. What is missing comes from the values that
/// all shaders have. Kernels have a program for each combination of their keywords, made when it is first needed. Main
/// thread only.
class ComputeShader : public NamedObject
{
    DECLARE_NATIVE_CLASS(ComputeShader, NamedObject, 72)
    DECLARE_OBJECT_TRANSFER()

public:
    ComputeShader(MemLabelId label, ObjectCreationMode mode);

    /// Forgets values, textures, buffers and keywords that were set.
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void MainThreadCleanup() override;

    // --- Kernels ---

    /// Returns -1, with an error in the log, when there is none.
    int32_t FindKernel(FastPropertyName name) const;
    bool HasKernel(FastPropertyName name) const;
    uint32_t GetKernelCount() const { return uint32_t(m_Kernels.size()); }
    /// Whether the device can run it with the present keywords.
    bool IsSupported(int32_t kernel);
    /// Returns false when there is no such kernel, or none for the present keywords.
    bool GetKernelThreadGroupSizes(int32_t kernel, ComputeThreadGroupSize& size);
    /// The dimension that the kernel declares. kTexDimUnknown when it has no such texture.
    TextureDimension GetKernelTextureDimension(int32_t kernel, FastPropertyName name);

    // --- Values, for constant buffers. Fewer elements than before leave the others. ---

    void SetValue(FastPropertyName name, ComputeValue::Type type, const void* data, size_t size);
    void SetInt(FastPropertyName name, int32_t value) { SetValue(name, ComputeValue::kInt, &value, sizeof(value)); }
    void SetFloat(FastPropertyName name, float value) { SetValue(name, ComputeValue::kFloat, &value, sizeof(value)); }
    /// Binds a buffer in place of the values that belong there. Without a buffer, the values count again.
    void SetConstantBuffer(FastPropertyName name, GfxBufferID buffer, uint32_t offset, uint32_t size);

    // --- Textures and buffers. False when there is no such kernel. ---

    struct TextureBinding
    {
        TextureID id = kNoTextureID;
        TextureDimension dimension = kTexDimNone;
        uint8_t mip = 0;              ///< that the kernel writes
        bool isNotForWriting = false; ///< the texture was not made for shaders to write
    };
    bool SetTexture(int32_t kernel, FastPropertyName name, const TextureBinding& texture);
    bool SetBuffer(int32_t kernel, FastPropertyName name, GfxBufferID buffer);
    /// Sets all that the sheet has.
    void SetProperties(int32_t kernel, const ShaderPropertySheet& sheet);

    // --- Keywords ---

    const LocalKeywordSpace& GetKeywordSpace() const { return m_KeywordSpace; }
    const ShaderKeywordSet& GetKeywords() const { return m_Keywords; }
    ShaderKeywordSet& GetKeywords() { return m_Keywords; }
    /// Tells all compute shaders of new global keywords.
    static void SyncKeywordSpaces(const dynamic_array<core::string>& globalNames);

    // --- Running ---

    /// `x`, `y` and `z` count groups of threads. Without `globals`, the values that everybody has count.
    bool Dispatch(int32_t kernel, int32_t x, int32_t y, int32_t z, const GlobalShaderProperties* globals = nullptr);
    /// The numbers of groups lie in the buffer.
    bool DispatchIndirect(int32_t kernel, GfxBufferID arguments, uint32_t offset,
                          const GlobalShaderProperties* globals = nullptr);

    /// Finds the variant for a device of that type; kGfxDeviceTypeCount stands for the present one. `level` is
    /// OpenGL's. Returns null when there is none.
    const ComputeShaderPlatformVariant* FindPlatformVariant(GfxDeviceType renderer, int32_t level) const;

protected:
    ~ComputeShader() override = default;

private:
    struct Program;
    struct ResourceLists;
    struct Kernel
    {
        using bitwise_movable = Kernel;

        const ComputeShaderKernelParent* data;
        ShaderKeywordSet keywords; ///< that it has programs for
        core::hash_map<ShaderKeywordSet, uint32_t> variants;
        core::hash_map<ShaderKeywordSet, Program*> programs;
        core::hash_map<uint32_t, TextureBinding> textures;
        core::hash_map<uint32_t, GfxBufferID> buffers;
    };

    void TransferUsedTextures(PPtrRemapTransfer& transfer) const;
    void CreateKernels();
    void ReleaseKernels();
    Program* GetProgram(uint32_t kernel, const GlobalShaderProperties& globals, bool reportsErrors);
    Program* CreateProgram(uint32_t kernel, const ShaderKeywordSet& keywords, bool reportsErrors);
    bool CanRun(uint32_t kernel, const ComputeShaderKernel& data, bool reportsErrors) const;
    bool Resolve(Program& program, bool areResourcesKnown) const;
    void ReportLimits(const Program& program, const char* kernelName) const;

    Program* PrepareDispatch(int32_t kernel, const GlobalShaderProperties& globals);
    void SetDynamicKeywords(const ShaderKeywordSet& keywords);
    bool GatherResources(uint32_t kernel, const Program& program, const GlobalShaderProperties& globals,
                         ResourceLists& lists) const;
    void UpdateConstantBuffers(Program& program, const GlobalShaderProperties& globals);

    dynamic_array<ComputeShaderPlatformVariant> m_Variants;
    const ComputeShaderPlatformVariant* m_Active = nullptr; // null: none for this device
    dynamic_array<Kernel> m_Kernels;
    core::hash_map<uint32_t, ComputeValue> m_Values;
    core::hash_map<uint32_t, ConstantBufferBinding> m_ConstantBuffers;
    LocalKeywordSpace m_KeywordSpace;
    ShaderKeywordSet m_Keywords;
};
