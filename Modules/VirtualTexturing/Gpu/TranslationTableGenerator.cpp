/*
 * Keeps a tile set's translation table on the GPU in step with the tile caches. Initialize lays
 * out the levels in one buffer, fills it with empty entries and writes the texture from it once.
 * Update collects the caches' changes as pairs of entry and value, which then go one of two ways:
 * a few travel to the upsample kernels inside the constants, while many are first written into the
 * buffer by the replace kernel. Upsample comes last in both cases, since it writes the texture. It
 * reads the change counts from m_Constants, so these have to be set before it runs.
 */
#include "Modules/VirtualTexturing/Gpu/TranslationTableGenerator.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <bit>

using namespace TileKit;

static ProfilerMarker s_Update("TranslationTableGenerator.Update", kProfilerVirtualTexturing);

Result TranslationTableGenerator::Initialize(const TileSet& tileSet)
{
    m_Desc = tileSet.GetTable();
    // Running sums, in which a level's layers follow one another. Levels of 8 x 8, 4 x 4, 2 x 2
    // and 1 x 1 with two layers begin at 0, 128, 160 and 168, and the element after them, 170, is
    // the number of entries in the buffer.
    for (uint32_t level = 0; level < m_Desc.levelCount; ++level)
        m_Begins[level + 1] = m_Begins[level] + m_Desc.width[level] * m_Desc.height[level] * m_Desc.channelCount;
    if (!m_Device.CreateTexture(tileSet.GetTableTexture(), true, nullptr, m_Table))
    {
        LogError("Failed to create translation table texture for DX11 GPU translation generator.\n");
        Destroy();
        return kGpuError;
    }
    if (CreateLookupTexture(tileSet) != kOk)
    {
        LogError("Failed to create the lookup texture.\n");
        Destroy();
        return kGpuError;
    }
    const uint32_t id = tileSet.GetId();
    GetGfxDevice()->SetTextureName(m_Lookup->textureID, core::Format("VT-TransGen%i-LookTex", int(id)).c_str());
    const dynamic_array<uint32_t> entries(m_Begins[m_Desc.levelCount], kEmptyEntry, kMemTempAlloc);
    m_Entries = CreateBuffer(entries.size() * sizeof(uint32_t), entries.data(),
                             core::Format("VT-TransGen%i-MainBuff", int(id)).c_str());
    for (uint32_t i = 0; i < kReplacementBuffers; ++i)
        m_Replacements[i] = CreateBuffer(kMostReplacements * sizeof(Replacement), nullptr,
                                         core::Format("VT-TransGen%i-ReplBuff%i", int(id), int(i)).c_str());
    Upsample(); // so that the texture says that there is nothing
    return kOk;
}

GfxBuffer* TranslationTableGenerator::CreateBuffer(size_t size, const void* data, const char* name)
{
    GfxBuffer* const buffer = GetGfxDevice()->CreateAndInitBuffer({.size = size,
                                                                   .stride = sizeof(uint32_t),
                                                                   .target = kGfxBufferStructured | kGfxBufferRaw,
                                                                   .id = AllocateGfxResourceID()},
                                                                  data);
    GetGfxDevice()->SetBufferName(buffer, name);
    return buffer;
}

/// Makes the texture that leads to a tile set's tiles. Its levels are those of the table, and each texel has the tile's
/// number for every layer.
Result TranslationTableGenerator::CreateLookupTexture(const TileSet& tileSet)
{
    TextureDesc desc = tileSet.GetTableTexture();
    // Three layers take four words per texel. The fourth keeps kEmptyEntry, because only
    // channelCount words are filled below.
    const uint32_t wordCount = m_Desc.channelCount == 3 ? 4 : m_Desc.channelCount;
    desc.format.dataType = kUInt;
    dynamic_array<uint32_t> texels(size_t(m_Desc.entryCount) * wordCount, kEmptyEntry, kMemTempAlloc);
    // Texels without a tile are counted too, so the number is the texel's place across the levels.
    // If level 0 has 8 x 8 entries, x = 2, y = 1 in level 1 gets 64 + 1 * 4 + 2 = 70.
    uint32_t number = 0;
    for (uint32_t level = 0; level < m_Desc.levelCount; ++level)
        for (uint32_t y = 0; y < m_Desc.height[level]; ++y)
            for (uint32_t x = 0; x < m_Desc.width[level]; ++x, ++number)
                if (tileSet.HasTile(PackEntry(0, level, x, y)))
                    std::fill_n(texels.data() + size_t(number) * wordCount, m_Desc.channelCount, number);
    return m_Device.CreateTexture(desc, false, texels.data(), m_Lookup) ? kOk : kGpuError;
}

void TranslationTableGenerator::Destroy()
{
    // Every pointer becomes null here, so the destructor can run this again after a failed
    // Initialize without freeing anything twice.
    m_Device.DestroyTexture(std::exchange(m_Table, nullptr));
    m_Device.DestroyTexture(std::exchange(m_Lookup, nullptr));
    const auto destroy = [](GfxBuffer*& buffer)
    {
        if (!buffer)
            return;
        // The id has to be read before the buffer is deleted, as its description goes with it.
        const GfxBufferID id = buffer->GetDesc().id;
        GetGfxDevice()->DeleteBuffer(buffer);
        FreeGfxResourceID(id);
        buffer = nullptr;
    };
    destroy(m_Entries);
    for (GfxBuffer*& buffer : m_Replacements)
        destroy(buffer);
}

Result TranslationTableGenerator::Update(GpuCache* const* caches, uint32_t count, uint32_t id)
{
    const ProfilerMarker::AutoSample sample(s_Update);
    GetGfxDevice()->BeginProfileEvent(&s_Update, 0);
    dynamic_array<Constants::Added> changes(kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
    {
        if (!caches[i] || !caches[i]->HasChanges(id)) // of layers that share a cache, the first takes them all
            continue;
        for (const auto& [entry, page] : caches[i]->TakeChanges(id))
        {
            // A width of 8 has a bit width of 4, which gives 3.
            const auto widthLog2 = uint32_t(std::bit_width(m_Desc.width[GetEntryLevel(entry)])) - 1;
            changes.push_back(
                {entry, page == kNoPage ? kEmptyEntry : kOwnEntry | caches[i]->GetLocation(page, widthLog2)});
        }
    }

    m_Constants.removedCount = m_Constants.addedCount = 0;
    // The limit is for removals and additions together, so neither array overflows even if the
    // changes are all of one kind. Beyond it the counts stay zero, which tells Upsample that the
    // constants hold no changes.
    if (changes.size() > kMostChanges)
    {
        dynamic_array<Replacement> replacements(kMemTempAlloc);
        for (const Constants::Added& change : changes)
        {
            const uint32_t level = GetEntryLevel(change.entry);
            // Layers lie below one another like further rows. For x = 3, y = 2 in layer 1 of an 8
            // x 8 level 0, the row is 8 + 2 = 10 and the place 10 * 8 + 3 = 83.
            const uint32_t row = GetEntryPlane(change.entry) * m_Desc.height[level] + GetEntryY(change.entry);
            replacements.push_back(
                {m_Begins[level] + row * m_Desc.width[level] + GetEntryX(change.entry), change.value});
            // A batch goes out when it's full or when the changes end: 5000 changes make batches
            // of 2048, 2048 and 904.
            if (replacements.size() == kMostReplacements || &change == &changes.back())
            {
                Replace(replacements);
                replacements.clear();
            }
        }
    }
    else
        for (const Constants::Added& change : changes)
            if (change.value == kEmptyEntry)
                m_Constants.removed[m_Constants.removedCount++] = change.entry;
            else
                m_Constants.added[m_Constants.addedCount++] = change;
    if (!changes.empty())
        Upsample();
    GetGfxDevice()->EndProfileEvent(&s_Update);
    return kOk;
}

void TranslationTableGenerator::Replace(const dynamic_array<Replacement>& replacements)
{
    constexpr uint32_t kGroupSize = 256;
    // The seventh batch writes into the first buffer again.
    GfxBuffer& buffer = *m_Replacements[m_NextReplacements++ % kReplacementBuffers];
    const GfxBufferID id = buffer.GetDesc().id;
    GetGfxDevice()->UpdateBufferData(id, replacements.data(), replacements.size() * sizeof(Replacement), 0);
    // The other three words are zero. Direct3D 11 wants constant buffers in multiples of 16 bytes.
    const uint32_t constants[4] = {uint32_t(replacements.size())};
    m_Kernels.GetReplaceKernel().Dispatch(constants, sizeof(constants),
                                          {.output = m_Entries->GetDesc().id, .input = id},
                                          DivideUp(constants[0], kGroupSize), 1);
}

/// Coarse levels first: finer ones show them where they have no tile.
void TranslationTableGenerator::Upsample()
{
    constexpr uint32_t kGroupEdge = 32;
    const uint32_t inner = m_Desc.tileWidth - 2 * m_Desc.borderWidth;
    const bool hasChanges = m_Constants.removedCount + m_Constants.addedCount > 0;
    for (uint32_t level = m_Desc.levelCount; level-- > 0;)
    {
        m_Constants.level = level;
        m_Constants.widthLog2 = uint32_t(std::bit_width(m_Desc.width[level])) - 1;
        m_Constants.width = m_Desc.width[level];
        m_Constants.height = m_Desc.height[level];
        m_Constants.begin = m_Begins[level];
        // For the coarsest level this is the end of the buffer, where no other level begins.
        m_Constants.nextBegin = m_Begins[level + 1];
        const auto getGroupCount = [&](uint32_t usedTexels)
        {
            // The last used texel decides. With 100 texels and 16 per tile it lies in tile 99 / 16
            // = 6, so level 0 has 7 tiles and level 1 has (6 >> 1) + 1 = 4. usedTexels must not be
            // 0, or the subtraction wraps.
            const uint32_t tiles = (((usedTexels - 1) / inner) >> level) + 1;
            return DivideUp(tiles, kGroupEdge);
        };
        m_Kernels.GetUpsampleKernel(m_Desc.channelCount, level + 1 == m_Desc.levelCount, hasChanges)
            .Dispatch(&m_Constants, sizeof(m_Constants),
                      {.output = m_Entries->GetDesc().id,
                       .table = m_Table->textureID,
                       .mip = level,
                       .lookup = hasChanges ? m_Lookup->textureID : kNoTextureID},
                      getGroupCount(m_Desc.usedWidth), getGroupCount(m_Desc.usedHeight));
    }
}
