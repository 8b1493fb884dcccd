#pragma once

#include "Modules/VirtualTexturing/Gpu/GraphineGfxDevice.h"

class ComputeShader;
struct ComputeShaderKernel;

/// A kernel that the render thread runs without its compute shader.
class TranslationTableKernel
{
public:
    TranslationTableKernel() = default;
    TranslationTableKernel(const TranslationTableKernel&) = delete;

    /// Loads the kernel. Main thread only.
    void Load(const char* name, const ComputeShaderKernel& kernel);
    void Release();

    // These are for the render thread. Each dispatch binds all resources that the kernel names. Those that it doesn't
    // use may be none.

    struct Resources
    {
        GfxBufferID output = kNoGfxBufferID;
        GfxBufferID input = kNoGfxBufferID;
        TextureID table = kNoTextureID; ///< the texture that the kernel writes
        uint32_t mip = 0;
        TextureID lookup = kNoTextureID;
    };
    void Dispatch(const void* constants, uint32_t size, const Resources& resources, uint32_t x, uint32_t y);

private:
    static constexpr int32_t kUnused = -1;

    core::string m_Name{kMemVirtualTexturing};
    dynamic_array<uint8_t> m_Code{kMemVirtualTexturing};
    ComputeProgramHandle m_Program = nullptr;
    // These tell where the program has its resources.
    int32_t m_Constants = kUnused;
    int32_t m_Output = kUnused;
    int32_t m_Input = kUnused;
    int32_t m_Table = kUnused;
    int32_t m_Lookup = kUnused;
};

/// Makes the generators that write translation tables on the graphics device.
class TranslationTableKernels final : public TileKit::GeneratorFactory
{
public:
    /// Main thread only. The shaders may be destroyed afterwards.
    TranslationTableKernels(GraphineGfxDevice& device, const ComputeShader* replace, const ComputeShader* upsample);
    TranslationTableKernels(const TranslationTableKernels&) = delete;
    ~TranslationTableKernels();

    /// Returns whether both compute shaders exist, and have kernels for this device.
    bool IsLoaded() const { return m_IsLoaded; }

    TileKit::Result CreateGenerator(TileKit::TranslationTableGeneratorBase*& generator) override;
    TileKit::Result DestroyGenerator(TileKit::TranslationTableGeneratorBase* generator) override;

    TranslationTableKernel& GetReplaceKernel() { return m_Replace; }
    TranslationTableKernel& GetUpsampleKernel(uint32_t channelCount, bool isLastLevel, bool hasChanges)
    {
        return m_Upsample[(channelCount - 1) * 4 + (isLastLevel ? 2 : 0) + (hasChanges ? 1 : 0)];
    }

private:
    static constexpr uint32_t kUpsampleKernels = 16;

    GraphineGfxDevice& m_Device;
    TranslationTableKernel m_Replace;
    TranslationTableKernel m_Upsample[kUpsampleKernels];
    bool m_IsLoaded = false;
};
