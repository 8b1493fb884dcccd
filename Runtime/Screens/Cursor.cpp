/*
 * Turns textures into system cursors and keeps track of the one that is shown. Setting a cursor
 * looks up the texture's instance ID, reuses the entry if it still fits, or else builds a new one,
 * stores it and shows it. In software mode the system gets a cursor made from a builtin texture,
 * while the entry names the texture that the player draws. The registry is created on first use
 * and owns the cursors, because the desktop is given plain pointers.
 */
#include "Runtime/Screens/Cursor.h"

#include "Host/Desktop.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/UnusedAssets.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <memory>

namespace
{
struct CursorEntry
{
    std::shared_ptr<Host::Cursor> cursor; // null: the arrow
    int32_t softwareTexture = 0;          // its instance ID
    Vector2f hotspot = {0, 0};
    uint32_t updateCount = 0; // the texture's, when the cursor was made
};

struct CursorRegistry
{
    CursorEntry defaultCursor;
    CursorEntry current;
    std::map<int32_t, CursorEntry> byTexture; // by instance ID
};
std::unique_ptr<CursorRegistry> s_Registry;

CursorRegistry& GetRegistry()
{
    if (!s_Registry)
        s_Registry = std::make_unique<CursorRegistry>();
    return *s_Registry;
}

/// Scripts set a texture and forget it.
void KeepSoftwareTextures(dynamic_array<int32_t>& instanceIDs)
{
    // Only the default and the current cursor keep their textures alive. Those in the map may be
    // unloaded, and their entries are dropped later.
    if (s_Registry)
        for (const CursorEntry* entry : {&s_Registry->defaultCursor, &s_Registry->current})
            instanceIDs.push_back(entry->softwareTexture);
}
InitializeCleanupRecord s_UsedTextures([](void*) { GetGCRootCallbacks().Register(&KeepSoftwareTextures); },
                                       [](void*) { GetGCRootCallbacks().Unregister(&KeepSoftwareTextures); });

/// Where the picture lies along one side of the cursor's image, which must hold the hotspot, too.
struct Extent
{
    int32_t size;
    int32_t before; // pixels left free in front of the picture
    int32_t hotspot;
};
Extent FitHotspot(int32_t size, float hotspot)
{
    constexpr float kFarthest = 1024; // no cursor is larger
    // Infinite and NaN hotspots become 0. The clamp comes before the conversion to integers, and
    // it also bounds the size of the image.
    const float position = std::isfinite(hotspot) ? std::clamp(hotspot, -kFarthest, float(size) + kFarthest) : 0;
    // With a size of 32, a hotspot of -5 gives {37, 5, 0}: the picture moves 5 pixels in, so that
    // the hotspot lies on pixel 0. A hotspot of 40 gives {41, 0, 40}.
    if (position < 0)
        return {size + int32_t(-position), int32_t(-position), 0};
    return {std::max(size, int32_t(position) + 1), 0, int32_t(position)};
}

std::shared_ptr<Host::Cursor> CreateCursorFromTexture(const Texture2D* texture, Vector2f hotspot)
{
    if (!texture)
        return nullptr;
    const int32_t width = texture->GetDataWidth(), height = texture->GetDataHeight();
    Image picture(width, height, kFormatRGBA8_UNorm);
    if (!texture->ExtractImage(picture))
        return nullptr;

    const Extent x = FitHotspot(width, hotspot.x), y = FitHotspot(height, hotspot.y);
    Image image(x.size, y.size, kFormatRGBA8_UNorm);
    image.ClearImage(ColorRGBA32(0, 0, 0, 0));
    // Hotspots count from the top, but image rows from the bottom. For a height of 32 and a
    // hotspot of -5, the row is 37 - 32 - 5 = 0, which leaves the 5 free rows on top.
    image.BlitImageAt(x.before, y.size - height - y.before, picture);
    Host::CursorImage cursor = {x.size, y.size, {}, x.hotspot, y.hotspot};
    for (int32_t row = y.size; row-- > 0;) // the system's rows begin at the top
        cursor.pixels.insert(cursor.pixels.end(), image.GetRowPtr(row), image.GetRowPtr(row) + image.GetRowBytes());
    return Host::Desktop::Get().MakeCursor(cursor);
}

void ShowCursor(const CursorEntry& entry)
{
    // The map's entry may have been replaced already, which leaves the current one as the last
    // owner. Without this copy, the assignment below would destroy a cursor that the desktop still
    // uses.
    const std::shared_ptr<Host::Cursor> previous = GetRegistry().current.cursor; // shown until the next is set
    GetRegistry().current = entry;
    Host::Desktop::Get().SetCursor(entry.cursor.get());
}

bool IsUsable(const CursorEntry& entry, const Texture2D& texture, Vector2f hotspot, CursorMode mode)
{
    constexpr float kTolerance = 1e-6F;
    // A cursor that could not be made counts as no picture, so the next call tries again.
    const bool hasPicture = entry.cursor && entry.updateCount == texture.GetUpdateCount();
    // The mode is not stored but seen from the texture ID: 0 means that the system draws. In
    // software mode the player draws the texture itself, so changed pixels need no new cursor.
    const bool isOfMode = mode == kCursorAuto ? hasPicture && entry.softwareTexture == 0
                                              : Object::IDToPointer(entry.softwareTexture) != nullptr;
    return isOfMode && std::abs(entry.hotspot.x - hotspot.x) <= kTolerance &&
           std::abs(entry.hotspot.y - hotspot.y) <= kTolerance;
}
} // namespace

void SetCursor(Texture2D* texture, Vector2f hotspot, CursorMode mode)
{
    CursorRegistry& registry = GetRegistry();
    if (!texture)
        return ShowCursor(registry.defaultCursor);
    const int32_t id = texture->GetInstanceID();
    const auto known = registry.byTexture.find(id);
    if (known != registry.byTexture.end() && IsUsable(known->second, *texture, hotspot, mode))
        return ShowCursor(known->second);
    const CursorEntry entry =
        mode == kCursorAuto
            ? CursorEntry{CreateCursorFromTexture(texture, hotspot), 0, hotspot, texture->GetUpdateCount()}
            : CursorEntry{CreateCursorFromTexture(GetBuiltinBlackTexture(), {0, 0}), id, hotspot};
    // Drops cursors of textures that are no longer loaded. It happens only when an entry is made,
    // and the shown cursor survives since the current entry is a copy.
    std::erase_if(registry.byTexture, [](const auto& each) { return !Object::FindLoaded(each.first); });
    registry.byTexture[id] = entry;
    ShowCursor(entry);
}

void SetDefaultCursor(Texture2D* texture, Vector2f hotspot)
{
    GetRegistry().defaultCursor = {CreateCursorFromTexture(texture, hotspot), 0, hotspot};
    // Takes effect at once, even over a cursor that scripts have set.
    ShowCursor(GetRegistry().defaultCursor);
}

Texture2D* GetSoftwareCursorTexture()
{
    return static_cast<Texture2D*>(Object::IDToPointer(GetRegistry().current.softwareTexture));
}

Vector2f GetCurrentCursorHotspot()
{
    return GetRegistry().current.hotspot;
}

void ReleaseCursorRegistry()
{
    if (!s_Registry)
        return;
    // The desktop must let go of its pointer before the registry destroys the cursor.
    Host::Desktop::Get().SetCursor(nullptr);
    s_Registry = nullptr;
}
