/*
 * Holds textures in fixed slots and the links of renderers as blocks in one shared array. Both are
 * recycled through free lists that run through the unused entries themselves, so freeing allocates
 * nothing. Blocks too long for these lists are merely counted until Compact copies the live ones
 * together.
 */
#include "Runtime/Graphics/TextureStreaming/TextureStreamingData.h"

#include <algorithm>
#include <utility>

int32_t TextureStreamingState::AddTexture(const StreamingTextureRecord& record)
{
    if (firstFreeTexture == kNone)
    {
        textures.push_back(record);
        return int32_t(textures.size()) - 1;
    }
    const int32_t slot = firstFreeTexture;
    // The end of the list, -1, survives the trip through uint32_t and comes back as kNone.
    firstFreeTexture = int32_t(textures[slot].levelSizes[0]);
    textures[slot] = record;
    return slot;
}

void TextureStreamingState::RemoveTexture(int32_t slot)
{
    for (StreamingRendererRecord& renderer : renderers) // else they'd show the next texture that gets the slot
        if (const std::span<const StreamingTextureLink> own = GetLinks(renderer);
            std::any_of(own.begin(), own.end(), [=](const StreamingTextureLink& link) { return link.texture == slot; }))
        {
            SetLinks(renderer, {});
            renderer.isDirty = true;
        }
    textures[slot] = StreamingTextureRecord();
    // Comes after the reset, which would wipe the entry of the list. If slot 2 and then slot 5 are
    // removed, 5 leads to 2 and is handed out first.
    textures[slot].levelSizes[0] = uint32_t(std::exchange(firstFreeTexture, slot));
}

void TextureStreamingState::RemoveRenderer(int32_t index)
{
    SetLinks(renderers[index], {});
    renderers.erase_swap_back(&renderers[index]);
}

void TextureStreamingState::SetLinks(StreamingRendererRecord& renderer, std::span<const StreamingTextureLink> newLinks)
{
    // newLinks must not point into links: the old block's first entry is overwritten here, and the
    // resize below may move the array.
    if (const uint32_t count = renderer.linkCount; count > 0)
    {
        unusedLinkCount += count;
        if (count < kReusedBlockCount)
            links[renderer.firstLink].texture = std::exchange(freeBlocks[count], renderer.firstLink);
    }
    renderer.firstLink = kNone;
    renderer.linkCount = uint32_t(newLinks.size());
    if (newLinks.empty())
        return;

    if (newLinks.size() < kReusedBlockCount && freeBlocks[newLinks.size()] != kNone)
    {
        int32_t& block = freeBlocks[newLinks.size()];
        renderer.firstLink = std::exchange(block, links[block].texture);
        unusedLinkCount -= newLinks.size();
    }
    else
    {
        renderer.firstLink = int32_t(links.size());
        links.resize(links.size() + newLinks.size());
    }
    std::copy(newLinks.begin(), newLinks.end(), links.begin() + renderer.firstLink);
}

void TextureStreamingState::Compact()
{
    dynamic_array<StreamingTextureLink> used(kMemTextureStreaming);
    used.reserve(links.size() - unusedLinkCount);
    for (StreamingRendererRecord& renderer : renderers)
    {
        if (renderer.linkCount == 0)
            continue;
        const std::span<const StreamingTextureLink> own = GetLinks(renderer);
        renderer.firstLink = int32_t(used.size());
        used.insert(used.end(), own.data(), own.data() + own.size());
    }
    links = std::move(used);
    // The lists hold places in the old array, so they have to be emptied along with it.
    freeBlocks.fill(kNone);
    unusedLinkCount = 0;
}
