#include "Modules/TextRendering/CachedText.h"
#include "Modules/TextRendering/FontImpl.h"
#include "Runtime/Core/Hash.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <memory>
#include <unordered_map>

static ProfilerMarker s_Cleanup("TextRendering.Cleanup", kProfilerRender);

namespace
{
struct Entry
{
    uint64_t number; // the oldest counts
    std::unique_ptr<CachedText> text;
};
/// Finds a text by the settings that don't depend on its anchor and alignment.
using TextCache = std::unordered_multimap<uint32_t, Entry>;

TextCache& GetCache()
{
    static TextCache& s_Cache = *new TextCache; // stays until the process ends
    return s_Cache;
}
uint64_t s_NextNumber = 0;
} // namespace

static uint32_t HashRequest(const TextRequest& request)
{
    const uint32_t text = core::HashBytes(request.text, request.length * sizeof(uint16_t));
    return text ^ core::HashInteger(__builtin_bit_cast(uint32_t, request.color) ^ uint32_t(request.fontSize));
}

/// Leaves out of the request what the font can't do.
static void SettleRequest(TextRequest& request)
{
    if (!request.font)
        request.font = GetBuiltinFont();
    if (request.anchor >= 0 && request.anchor < TextRequest::kAnyAnchor &&
        request.alignment == TextRequest::kAlignAsAnchor)
        request.alignment = request.anchor % 3;
    const bool isDynamic = request.font && request.font->IsDynamic();
    request.fontSize = isDynamic ? std::min(request.fontSize, kMaxFontSize) : 0;
    request.fontStyle = isDynamic ? request.fontStyle : kFontStyleNormal;
    if (!(request.pixelDensity > 0.0F))
        request.pixelDensity = 1.0F;
}

CachedText* GetCachedText(TextRequest request)
{
    RestoreLostTexts();
    const bool wantsStyle = request.fontSize != 0 || request.fontStyle != kFontStyleNormal;
    SettleRequest(request);
    const uint32_t hash = HashRequest(request);
    const Entry* found = nullptr;
    for (auto [entry, end] = GetCache().equal_range(hash); entry != end; ++entry)
        if (entry->second.text->IsAskedForBy(request) && (!found || entry->second.number < found->number))
            found = &entry->second;
    if (!found)
    {
        if (wantsStyle && request.font && !request.font->IsDynamic())
            LogWarning("Font size and style overrides are only supported for dynamic fonts.");
        if (request.anchor == TextRequest::kAnyAnchor)
        {
            request.anchor = 0;
            if (request.alignment == TextRequest::kAlignAsAnchor)
                request.alignment = 0;
        }
        auto text = std::make_unique<CachedText>(request); // which may empty the cache
        found = &GetCache().emplace(hash, Entry{s_NextNumber++, std::move(text)})->second;
    }
    found->text->MarkUsed();
    return found->text.get();
}

void ClearCachedTexts()
{
    GetCache().clear();
}

void ExpireCachedTexts()
{
    const ProfilerMarker::AutoSample sample(s_Cleanup);
    std::erase_if(GetCache(), [](const auto& entry) { return entry.second.text->IsExpired(); });
}
