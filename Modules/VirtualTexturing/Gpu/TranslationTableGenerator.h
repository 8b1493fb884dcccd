#pragma once

#include "Modules/VirtualTexturing/Gpu/TileSet.h"
#include "Modules/VirtualTexturing/Gpu/TranslationTableKernels.h"

/// Writes a tile set's translation table with compute shaders. A buffer holds the entries of all levels; the texture
/// that shaders read is written from it, level by level. Render thread only.
class TranslationTableGenerator final : public TileKit::TranslationTableGeneratorBase
{
public:
    TranslationTableGenerator(GraphineGfxDevice& device, TranslationTableKernels& kernels)
        : m_Device(device), m_Kernels(kernels)
    {
    }
    TranslationTableGenerator(const TranslationTableGenerator&) = delete;
    ~TranslationTableGenerator() override { Destroy(); }

    TileKit::Result Initialize(const TileKit::TileSet& tileSet) override;
    TileKit::Result Update(TileKit::GpuCache* const* caches, uint32_t count, uint32_t id) override;
    TileTexture* GetTranslationTexture() override { return m_Table; }

private:
    static constexpr uint32_t kMostReplacements = 2048;
    static constexpr uint32_t kMostChanges = 64; ///< as many as one pass can take
    static constexpr uint32_t kReplacementBuffers = 6;

    /// The constants of the kernels: "cbTranslationTableData".
    struct Constants
    {
        uint32_t level;
        uint32_t widthLog2;
        uint32_t width;
        uint32_t height;
        uint32_t begin;
        uint32_t nextBegin;
        uint32_t removedCount;
        uint32_t addedCount;
        struct Added
        {
            uint32_t entry;
            uint32_t value;
        };
        Added added[kMostChanges];
        uint32_t removed[kMostChanges];
    };
    static_assert(sizeof(Constants) == 800);
    struct Replacement
    {
        uint32_t place; ///< the entry's place in the buffer
        uint32_t value;
    };

    TileKit::Result CreateLookupTexture(const TileKit::TileSet& tileSet);
    GfxBuffer* CreateBuffer(size_t size, const void* data, const char* name);
    void Replace(const dynamic_array<Replacement>& replacements);
    void Upsample();
    void Destroy();

    GraphineGfxDevice& m_Device;
    TranslationTableKernels& m_Kernels;
    TileKit::TableDesc m_Desc;
    uint32_t m_Begins[TileKit::kMaxLevels + 1] = {}; ///< where each level begins in the buffer
    TileTexture* m_Table = nullptr;
    TileTexture* m_Lookup = nullptr; ///< tells which entries have a tile
    GfxBuffer* m_Entries = nullptr;
    GfxBuffer* m_Replacements[kReplacementBuffers] = {}; ///< they take turns while the device reads
    uint32_t m_NextReplacements = 0;
    Constants m_Constants = {};
};
