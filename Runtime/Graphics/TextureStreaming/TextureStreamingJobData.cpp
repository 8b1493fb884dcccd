/*
 * Turns cameras and renderer bounds into a mip level for each texture, then into a short list of
 * textures whose level should change. Update measures slices of renderers, merges them into
 * desired levels, adapts these to the budget as target levels, and compares the targets with what
 * is loaded. The steps share the results, so their order is fixed: the budget starts from the
 * desired levels, and the load list needs the targets and the order of importance. What the
 * previous job left there damps flicker. The arrays by texture must have been resized to fit data
 * beforehand.
 */
#include "Runtime/Graphics/TextureStreaming/TextureStreamingJobData.h"

#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

static ProfilerMarker s_UpdateJob("TextureStreamingManager.UpdateJob", kProfilerLoading);
static ProfilerMarker s_MemoryBudget("TextureStreamingManager.MemoryBudget", kProfilerLoading);
static ProfilerMarker s_CalcLoadOrder("TextureStreamingManager.CalcLoadOrder", kProfilerLoading);

static constexpr float kFarAway = std::numeric_limits<float>::max();
static constexpr float kTiny = 1e-6F;

// --- Results ---

void StreamingViews::Resize(size_t count, float level)
{
    // Entries that exist keep their values; the defaults go to new ones. Reset overwrites them
    // all.
    sqrDistances.resize(count, kFarAway);
    levels.resize(count, level);
}

void StreamingViews::Reset(size_t count, float level)
{
    sqrDistances.assign(count, kFarAway);
    levels.assign(count, level);
}

void StreamingViews::Merge(const StreamingViews& other)
{
    const size_t count = std::min(levels.size(), other.levels.size());
    for (size_t i = 0; i < count; ++i)
        sqrDistances[i] = std::min(sqrDistances[i], other.sqrDistances[i]);
    for (size_t i = 0; i < count; ++i)
        levels[i] = std::min(levels[i], other.levels[i]);
}

void TextureStreamingResults::Resize(size_t textureCount, size_t rendererCount, uint8_t unseenLevel)
{
    // 1000 renderers at 512 a slice make two slices. One slice stays even without renderers.
    slices.resize(std::max<size_t>(DivideUp(rendererCount, renderersPerSlice), 1));
    for (StreamingViews& slice : slices)
        slice.Resize(textureCount, unseenLevel);
    views.Resize(textureCount, unseenLevel);
    settledLevels.resize(textureCount, unseenLevel);
    desiredLevels.resize(textureCount, unseenLevel);
    targetLevels.resize(textureCount, unseenLevel);
    lostLevels.resize(textureCount, 0);
}

void TextureStreamingResults::SetRenderersPerSlice(uint32_t count, size_t rendererCount, uint8_t unseenLevel)
{
    if (count == renderersPerSlice)
        return;
    // Gathered before the division changes, since a new slice covers other renderers than the old
    // one did. Each starts with the merged views, so no texture seems unseen while the slices wait
    // for their turn.
    StreamingViews known;
    known.Reset(desiredLevels.size(), unseenLevel);
    for (const StreamingViews& slice : slices)
        known.Merge(slice);
    renderersPerSlice = count;
    Resize(desiredLevels.size(), rendererCount, unseenLevel);
    for (StreamingViews& slice : slices)
        slice = known;
}

void TextureStreamingResults::Clear()
{
    const uint32_t kept = renderersPerSlice;
    *this = TextureStreamingResults();
    renderersPerSlice = kept;
}

// --- What is seen ---

void TextureStreamingJobData::Update()
{
    ProfilerMarker::AutoSample sample(s_UpdateJob);
    // Must be asked before the cameras are stored below, or each camera would be compared with
    // itself.
    const bool isNewView = HasNewView();
    for (size_t i = 0; i < results->slices.size(); ++i)
        if (i == slice || isNewView)
            UpdateSlice(results->slices[i], i * results->renderersPerSlice);
    results->cameras = cameras;
    MergeSlices();
    MemoryBudget();
    CalcLoadOrder();
    data = {}; // the manager need not copy it any more
}

/// The height in pixels, squared, of something that is as high as it is far away.
static float GetSqrPixelsPerSlope(const StreamingCameraRecord& camera)
{
    // Half the field of view, from degrees to radians. With 90 degrees and 1080 pixels the tangent
    // is 1, which gives 540 pixels, or 291600 squared.
    const float halfAngle = camera.view.fieldOfView / 360 * std::numbers::pi_v<float>;
    const float pixels = camera.view.cameraPixelHeight * 0.5F / std::tan(halfAngle);
    return pixels * pixels * std::max(camera.aspect, 1.0F);
}

/// Whether a camera leaps, zooms in or moves fast. Slices in turn would show it blurred things for a second.
bool TextureStreamingJobData::HasNewView() const
{
    // The zoom is compared in squared pixels, so 1.1 means about 5% in length. Zooming out is no
    // new view. Cameras are matched with any of the last ones, not by index; after Clear there are
    // none, so every camera is new.
    constexpr float kSqrLeap = 1, kZoom = 1.1F;
    const auto isKnown = [this](const StreamingCameraRecord& camera)
    {
        const auto isClose = [&camera](const StreamingCameraRecord& last)
        {
            return SqrMagnitude(camera.view.cameraPosition - last.view.cameraPosition) <= kSqrLeap &&
                   GetSqrPixelsPerSlope(camera) <= GetSqrPixelsPerSlope(last) * kZoom;
        };
        return std::ranges::any_of(results->cameras, isClose);
    };
    return !std::ranges::all_of(cameras, isKnown);
}

void TextureStreamingJobData::UpdateSlice(StreamingViews& views, size_t first) const
{
    views.Reset(data->textures.size(), maxLevelReduction);
    // A slice may start beyond the last renderer; then the loop below does nothing and its
    // textures stay unseen.
    const size_t end = std::min(data->renderers.size(), first + results->renderersPerSlice);
    for (const StreamingCameraRecord& camera : cameras)
    {
        const float sqrPixels = GetSqrPixelsPerSlope(camera);
        for (size_t i = first; i < end; ++i)
        {
            const StreamingRendererRecord& renderer = data->renderers[i];
            if (renderer.linkCount == 0)
                continue;
            const float sqrDistance = renderer.bounds.SqrDistance(camera.view.cameraPosition);
            for (const StreamingTextureLink& link : data->GetLinks(renderer))
            {
                const StreamingTextureRecord& texture = data->textures[link.texture];
                if (!texture.IsUsed())
                    continue;
                float level = 0;
                // A camera inside the bounds or touching them gets level 0 whatever its bias, and
                // the logarithm is spared a zero.
                if (sqrDistance >= kTiny)
                {
                    const float surface = link.metric * renderer.scale;
                    // For 1024 x 1024 texels on a surface of 1, seen from 10 away at 291600
                    // squared pixels, this is 1048576 * 100 / 291600, about 360. Half its binary
                    // logarithm is about 4.2, so level 4 will do. The half is there because all
                    // the quantities are squared.
                    const float sqrTexelsPerPixel =
                        texture.texelCount * sqrDistance / ((surface < kTiny ? 1 : surface) * sqrPixels);
                    level = 0.5F * std::log2(sqrTexelsPerPixel) + camera.mipBias;
                }
                // NaN, as for a camera without height, asks for nothing.
                const float needed = level < maxLevelReduction ? std::max(level, 0.0F) : maxLevelReduction;
                views.levels[link.texture] = std::min(views.levels[link.texture], needed);
                views.sqrDistances[link.texture] = std::min(views.sqrDistances[link.texture], sqrDistance);
            }
        }
    }
}

void TextureStreamingJobData::MergeSlices()
{
    constexpr float kHardlyMoved = 0.1F; // 7% nearer or farther
    results->views.Reset(data->textures.size(), maxLevelReduction);
    for (const StreamingViews& other : results->slices)
        results->views.Merge(other);

    for (size_t i = 0; i < data->textures.size(); ++i)
    {
        const StreamingTextureRecord& texture = data->textures[i];
        float& settled = results->settledLevels[i];
        // The whole part decides, so a small sway around a whole number would switch levels back
        // and forth. With 2.05 settled, a new 1.98 is ignored and the level stays 2.
        if (std::abs(results->views.levels[i] - settled) > kHardlyMoved)
            settled = results->views.levels[i];
        int level = std::min<int>(texture.minimumLevel, int(settled));
        // Loading all mips wins over a requested level, and that over what was seen. The mipmap
        // limit is applied last and holds for all three.
        if (texture.loadsAllMips)
            level = 0;
        else if (texture.requestedLevel != StreamingTextureRecord::kNoLevel)
            level = std::min<int>(texture.requestedLevel, maxLevelReduction);
        uint8_t &desired = results->desiredLevels[i], &target = results->targetLevels[i];
        // Still reads the levels of the previous job, so it must precede the next line. A desired
        // 1 with a target of 3 has lost 2; a target below the desired level, as KeepLoadedLevels
        // may leave it, counts as 0.
        results->lostLevels[i] = uint8_t(std::max(target - desired, 0));
        desired = target = uint8_t(std::max<int>(level, texture.mipmapLimit));
    }
}

// --- The budget ---

void TextureStreamingJobData::MemoryBudget()
{
    ProfilerMarker::AutoSample sample(s_MemoryBudget);
    memory.current = memory.desired = memory.total = memory.nonStreaming;
    for (size_t i = 0; i < data->textures.size(); ++i)
    {
        const StreamingTextureRecord& texture = data->textures[i];
        if (!texture.IsUsed())
            continue;
        memory.total += texture.GetSize(0);
        memory.desired += texture.GetSize(results->desiredLevels[i]);
        memory.current += texture.GetSize(texture.loadedLevel);
    }
    memory.target = memory.desired;
    SortByImportance();
    // If unused mips are to go although everything fits, ReduceToBudget returns at once and the
    // targets stay at the desired levels.
    if (discardUnusedMips || memory.desired > budget)
        ReduceToBudget();
    else
        KeepLoadedLevels();
}

/// Sorts by priority, then by distance. What has lost levels to the budget counts as a little farther: else two
/// textures that are about as far away would take turns. It is a radix sort, since comparing them would take most of
/// the job's time.
void TextureStreamingJobData::SortByImportance()
{
    constexpr float kFarthest = 16777215;    // 24 bits are left besides the priority
    constexpr float kFartherPerLevel = 0.2F; // of the squared distance
    constexpr int kDigitBits = 11;
    constexpr uint32_t kDigits = 1 << kDigitBits;

    dynamic_array<uint64_t>& order = results->order;
    order.resize_uninitialized(data->textures.size());
    for (size_t i = 0; i < order.size(); ++i)
    {
        const float farther = 1 + kFartherPerLevel * float(results->lostLevels[i]);
        const auto distance = uint32_t(std::min(results->views.sqrDistances[i] * farther, kFarthest));
        const auto unimportance = uint32_t(INT8_MAX - data->textures[i].priority);
        // From the top: 8 bits of unimportance, 24 of distance, 32 of slot. Priority 0 at a
        // squared distance of 100 with 2 lost levels gets 127 and 140. Smaller keys are more
        // important.
        order[i] = uint64_t(unimportance << 24 | distance) << 32 | i;
    }
    dynamic_array<uint64_t> sorted(order.size(), kMemTempJobAlloc);
    // Three passes, over 11, 11 and the last 10 bits of the upper half. Each is stable, so it
    // keeps the order of the lower digits, and equal keys stay in the order of their slots.
    for (int shift = 32; shift < 64; shift += kDigitBits)
    {
        uint32_t places[kDigits] = {};
        for (const uint64_t entry : order)
            ++places[entry >> shift & (kDigits - 1)];
        uint32_t place = 0;
        // Turns counts into the first place of each digit: 2, 0, 3 become 0, 2, 2.
        for (uint32_t& count : places)
            place += std::exchange(count, place);
        for (const uint64_t entry : order)
            sorted[places[entry >> shift & (kDigits - 1)]++] = entry;
        std::copy(sorted.begin(), sorted.end(), order.begin());
    }
}

/// Levels that have been loaded may stay as long as there is room, the most important textures first.
void TextureStreamingJobData::KeepLoadedLevels()
{
    for (const uint64_t entry : results->order)
    {
        const StreamingTextureRecord& texture = data->textures[uint32_t(entry)];
        uint8_t& target = results->targetLevels[uint32_t(entry)];
        if (!texture.IsUsed() || target <= texture.loadingLevel)
            continue;
        const uint64_t kept = memory.target - texture.GetSize(target) + texture.GetSize(texture.loadingLevel);
        // Stops instead of trying the next, so that less important textures don't take the room a
        // more important one was refused.
        if (kept > budget)
            return;
        target = uint8_t(texture.loadingLevel);
        memory.target = kept;
    }
}

/// Each pass takes a level from every texture, the least important first, until all fit. A point of priority saves a
/// texture from one pass.
void TextureStreamingJobData::ReduceToBudget()
{
    constexpr int kSmallestLevel = StreamingTextureRecord::kLevelCount - 1;
    int priority = INT8_MAX;
    for (const StreamingTextureRecord& texture : data->textures)
        priority = std::min<int>(priority, texture.priority);

    while (memory.target > budget)
    {
        bool isAnyReduced = false;
        int nextPriority = INT_MAX; // the lowest one that this pass spares
        for (size_t i = results->order.size(); i-- > 0 && memory.target > budget;)
        {
            const auto slot = uint32_t(results->order[i]);
            const StreamingTextureRecord& texture = data->textures[slot];
            uint8_t& target = results->targetLevels[slot];
            // Below the last counted level nothing is left to save, and target + 1 stays a valid
            // level.
            if (!texture.IsUsed() || texture.loadsAllMips || target >= std::min<int>(kSmallestLevel, maxLevelReduction))
                continue;
            if (texture.priority > priority)
            {
                nextPriority = std::min<int>(nextPriority, texture.priority);
                continue;
            }
            memory.target -= texture.GetSize(target) - texture.GetSize(target + 1);
            ++target;
            isAnyReduced = true;
        }
        // The budget may still be exceeded here, if the textures that are left can't give up more.
        if (!isAnyReduced && nextPriority == INT_MAX)
            return; // there is nothing left to take
        // With priorities 0 and 5, the latter are spared for five passes. If the former run out of
        // levels sooner, the next pass starts at 5 directly instead of idling through those
        // between.
        priority = isAnyReduced ? priority + 1 : nextPriority;
    }
}

// --- Loading ---

/// Larger levels for the most important textures, as long as there is room. When there is none left, the least
/// important ones give up levels.
void TextureStreamingJobData::CalcLoadOrder()
{
    ProfilerMarker::AutoSample sample(s_CalcLoadOrder);
    const dynamic_array<uint64_t>& order = results->order;
    const auto getTarget = [&](int64_t place) { return int(results->targetLevels[uint32_t(order[place])]); };
    const auto getTexture = [&](int64_t place) -> const StreamingTextureRecord&
    { return data->textures[uint32_t(order[place])]; };
    // Negative for a downgrade, which thus adds to what is available.
    const auto getCost = [&](int64_t place)
    {
        return int64_t(getTexture(place).GetSize(getTarget(place))) -
               getTexture(place).GetSize(getTexture(place).loadedLevel);
    };
    // Leaves out textures that are still loading, so none gets a second request before the first
    // has come.
    const auto isSettled = [](const StreamingTextureRecord& texture)
    { return texture.IsUsed() && !texture.hasLostFile && texture.loadingLevel == texture.loadedLevel; };

    const auto count = int64_t(order.size());
    const auto findUpgrade = [&](int64_t place)
    {
        while (place < count && !(isSettled(getTexture(place)) && getTarget(place) < getTexture(place).loadingLevel))
            ++place;
        return place;
    };
    const auto findDowngrade = [&](int64_t place)
    {
        while (place >= 0 && !(isSettled(getTexture(place)) && getTarget(place) > getTexture(place).loadingLevel))
            --place;
        return place;
    };

    // Signed, since current sizes and loads under way may exceed the budget.
    int64_t available = int64_t(budget) - int64_t(memory.current);
    for (const StreamingTextureRecord& texture : data->textures)
        if (texture.IsUsed()) // what is under way will have its place
            available -= int64_t(texture.GetSize(texture.loadingLevel)) - texture.GetSize(texture.loadedLevel);

    results->loadList.clear();
    int64_t upgrade = findUpgrade(0), downgrade = findDowngrade(count - 1);
    while (results->loadList.size() < maxLoadCount && (upgrade < count || downgrade >= 0))
    {
        // With 10 MB available, an upgrade of 16 MB waits; a downgrade that frees 8 MB goes first,
        // and the 18 MB then suffice. Without downgrades the upgrade is taken regardless, as place
        // would otherwise be -1.
        const bool isUpgrade = upgrade < count && (downgrade < 0 || available >= getCost(upgrade));
        int64_t& place = isUpgrade ? upgrade : downgrade;
        available -= getCost(place);
        results->loadList.push_back(uint32_t(order[place]));
        place = isUpgrade ? findUpgrade(place + 1) : findDowngrade(place - 1);
    }
    if (results->loadList.size() < maxLoadCount)
        AddLostTexture();
}

/// Files come back with their bundles. One texture a frame tries whether its own is there; if so, all others try, too.
void TextureStreamingJobData::AddLostTexture()
{
    const size_t count = data->textures.size();
    for (size_t i = 0; i < count; ++i)
    {
        // Goes on after the texture found last, so that one whose file stays away doesn't block
        // the others. The search ends after one round, and without textures it never reaches the
        // division.
        results->lastLostTexture = uint32_t((results->lastLostTexture + 1) % count);
        const StreamingTextureRecord& texture = data->textures[results->lastLostTexture];
        if (texture.IsUsed() && texture.hasLostFile &&
            results->targetLevels[results->lastLostTexture] != texture.loadingLevel)
            return results->loadList.push_back(results->lastLostTexture);
    }
}
