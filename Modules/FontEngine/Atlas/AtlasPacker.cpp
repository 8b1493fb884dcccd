/*
 * Packs glyphs into an atlas by keeping a list of overlapping free rectangles and putting each
 * glyph at the x, y corner of one. The packing mode scores the candidates; Take then cuts the
 * chosen place out of every free rectangle it overlaps, drops rectangles that lie in others and
 * records the place as used. Pack does this for one glyph. PackMany groups glyphs by needed size
 * and repeats ChooseBest and Take, carrying candidates over from round to round. This relies on
 * free rectangles having ascending numbers and on ChooseBest running once between two calls of
 * Take.
 */
#include "Modules/FontEngine/Atlas/AtlasPacker.h"

#include "Modules/FontEngine/Faces/LongOperation.h"
#include "Runtime/Core/HashMap.h"

#include <algorithm>

// Edges may coincide, so each of two equal rectangles is inside the other.
static bool IsInside(const GlyphRect& inner, const GlyphRect& outer)
{
    return inner.x >= outer.x && inner.y >= outer.y && inner.x + inner.width <= outer.x + outer.width &&
           inner.y + inner.height <= outer.y + outer.height;
}

// Counts shared edges and corners too: spans 0 to 10 and 10 to 20 touch, but don't overlap.
static bool Touch(const GlyphRect& a, const GlyphRect& b)
{
    return a.x <= b.x + b.width && b.x <= a.x + a.width && a.y <= b.y + b.height && b.y <= a.y + a.height;
}

static bool Overlap(const GlyphRect& a, const GlyphRect& b)
{
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}

AtlasPacker::AtlasPacker(GlyphAtlasSpace& space, const GlyphRendering& rendering, GlyphPackingMode packing,
                         int32_t atlasWidth, int32_t atlasHeight)
    : m_Space(space)
    , m_Packing(packing)
    , m_Padding(rendering.padding)
    , m_Gutter(rendering.mode & kGlyphRenderBitmapBit ? 1 : 0)
    , m_Width(atlasWidth - m_Gutter)
    , m_Height(atlasHeight - m_Gutter)
{
    // The given rectangles get their indices as numbers. With m_FirstNew at 0, the first search
    // treats them all as new.
    for (size_t i = 0; i < space.free.size(); ++i)
        m_FreeNumbers.push_back(uint32_t(i));
    m_IsGone.resize(space.free.size(), false);
}

AtlasPacker::Size AtlasPacker::GetNeededSize(const GlyphMarshallingStruct& glyph) const
{
    // Padding goes on both sides, the gutter on one: a width of 20 with padding 5 and gutter 1
    // needs 20 + 11 = 31. The sum is made in 64 bits so that it can't overflow before the check.
    const int64_t margin = 2 * int64_t(m_Padding) + m_Gutter;
    const auto addMargin = [&](int32_t length)
    {
        const int64_t needed = length + margin;
        return needed >= 0 && needed < INT32_MAX ? int32_t(needed) : INT32_MAX; // a size that fits nowhere
    };
    return {addMargin(glyph.glyphRect.width), addMargin(glyph.glyphRect.height)};
}

// --- How good a place is ---

/// Scores a place. The rectangle must be large enough.
inline AtlasPacker::Score AtlasPacker::ScorePlace(const GlyphRect& free, const Size& size) const
{
    const int32_t restX = free.width - size.width, restY = free.height - size.height;
    const int32_t shortSide = std::min(restX, restY), longSide = std::max(restX, restY);
    switch (m_Packing)
    {
    case kGlyphPackBestShortSideFit:
        return {shortSide, longSide};
    case kGlyphPackBestLongSideFit:
        return {longSide, shortSide};
    case kGlyphPackBestAreaFit:
        return {free.width * free.height - size.width * size.height, shortSide};
    // For one glyph the lowest top edge wins, then the smallest x. Between glyphs, ChooseBest
    // prefers the larger primary score instead.
    case kGlyphPackBottomLeft:
        return {free.y + size.height, free.x};
    // This equals the initial `others`, so Add refuses it and no place is found.
    default:
        return {};
    }
}

static int32_t GetCommonLength(int32_t begin1, int32_t length1, int32_t begin2, int32_t length2)
{
    // Spans 0 to 10 and 6 to 20 share 4. Spans that are apart would give a negative length, hence
    // the 0.
    return std::max(std::min(begin1 + length1, begin2 + length2) - std::max(begin1, begin2), 0);
}

/// How long the edge is that both share.
static int32_t GetContactBetween(const GlyphRect& a, const GlyphRect& b)
{
    int32_t contact = 0;
    // Rectangles that meet only at a corner pass both tests, but add 0 each time.
    if (a.x == b.x + b.width || b.x == a.x + a.width)
        contact += GetCommonLength(a.y, a.height, b.y, b.height);
    if (a.y == b.y + b.height || b.y == a.y + a.height)
        contact += GetCommonLength(a.x, a.width, b.x, b.width);
    return contact;
}

int32_t AtlasPacker::GetContactWithBorder(const GlyphRect& place) const
{
    int32_t contact = 0;
    // Each axis counts at most once, even for a place that reaches from border to border.
    if (place.x == 0 || place.x + place.width == m_Width)
        contact += place.height;
    if (place.y == 0 || place.y + place.height == m_Height)
        contact += place.width;
    return contact;
}

// --- Taking a place ---

void AtlasPacker::PutGlyph(GlyphMarshallingStruct& glyph, const GlyphRect& place) const
{
    // With padding 5 and gutter 1, a place at x = 0 and 31 wide puts a glyph of width 20 at 6 to
    // 26, which leaves 5 for the padding behind it.
    glyph.glyphRect.x = place.x + m_Padding + m_Gutter;
    glyph.glyphRect.y = place.y + m_Padding + m_Gutter;
}

void AtlasPacker::Take(const GlyphRect& place)
{
    dynamic_array<GlyphRect>& free = m_Space.free;
    dynamic_array<GlyphRect> pieces(kMemTempAlloc);
    dynamic_array<uint32_t> suspects(kMemTempAlloc);
    // FindNeighbours needs the old order to find the contacts that were stored by index.
    m_LastFreeNumbers = m_FreeNumbers;
    uint32_t count = 0;
    for (size_t i = 0; i < free.size(); ++i)
    {
        const GlyphRect rect = free[i];
        if (!Overlap(rect, place))
        {
            // The pieces that are left touch the place, and so does any rectangle that contains one.
            if (!m_IsTidy || Touch(rect, place))
                suspects.push_back(count);
            // Moving survivors forward keeps their numbers ascending. Suspects therefore hold
            // indices into the shortened list, not `i`.
            free[count] = rect;
            m_FreeNumbers[count++] = m_FreeNumbers[i];
            continue;
        }
        // Size classes that still list this number find out here that the place is lost.
        m_IsGone[m_FreeNumbers[i]] = true;
        const int32_t right = place.x + place.width, top = place.y + place.height;
        // Each side gets the longest piece possible, so pieces overlap. Taking 30 by 20 at the
        // corner of a free 100 by 100 at 0, 0 leaves {0, 20, 100, 80} and {30, 0, 70, 100}.
        if (place.y > rect.y)
            pieces.push_back({rect.x, rect.y, rect.width, place.y - rect.y});
        if (top < rect.y + rect.height)
            pieces.push_back({rect.x, top, rect.width, rect.y + rect.height - top});
        if (place.x > rect.x)
            pieces.push_back({rect.x, rect.y, place.x - rect.x, rect.height});
        if (right < rect.x + rect.width)
            pieces.push_back({right, rect.y, rect.x + rect.width - right, rect.height});
    }
    free.resize(count);
    m_FreeNumbers.resize(count);
    // m_IsGone has one entry for each number ever given out, so its size is the next number.
    const uint32_t firstNewNumber = uint32_t(m_IsGone.size());
    for (const GlyphRect& piece : pieces)
    {
        suspects.push_back(uint32_t(free.size()));
        free.push_back(piece);
        m_FreeNumbers.push_back(uint32_t(m_IsGone.size()));
        m_IsGone.push_back(false);
    }
    // This must come before m_FirstNew is set, since removing rectangles shifts the indices. If no
    // new piece survives, m_FirstNew equals the size of the list.
    RemoveContained(suspects);
    m_IsTidy = true;
    m_FirstNew = std::lower_bound(m_FreeNumbers.begin(), m_FreeNumbers.end(), firstNewNumber) - m_FreeNumbers.begin();
    // Appended last, because FindNeighbours takes the final entry for the place taken most
    // recently.
    m_Space.used.push_back(place);
}

/// Removes free rectangles that lie inside others. Of two equal ones, the first is removed.
void AtlasPacker::RemoveContained(const dynamic_array<uint32_t>& suspects)
{
    dynamic_array<GlyphRect>& free = m_Space.free;
    const auto isGone = [&](uint32_t i) -> uint8_t& { return m_IsGone[m_FreeNumbers[i]]; };
    // Compares each pair of suspects once. The reference matters: the address of `later` is where
    // the inner loop ends.
    for (const uint32_t& later : suspects)
        for (const uint32_t* earlier = suspects.begin(); earlier != &later && !isGone(later); ++earlier)
        {
            // Nothing is missed by skipping it: what lies inside a removed rectangle also lies
            // inside the one that contained it.
            if (isGone(*earlier))
                continue;
            if (IsInside(free[*earlier], free[later]))
                isGone(*earlier) = true;
            else
                isGone(later) = IsInside(free[later], free[*earlier]);
        }
    size_t count = 0;
    for (uint32_t i = 0; i < free.size(); ++i)
        if (!isGone(i))
        {
            // Writes go to `i` or before it, so the numbers that isGone has yet to read are still
            // intact.
            free[count] = free[i];
            m_FreeNumbers[count++] = m_FreeNumbers[i];
        }
    free.resize(count);
    m_FreeNumbers.resize(count);
}

bool AtlasPacker::Pack(GlyphMarshallingStruct& glyph)
{
    SizeClass sizeClass = {.size = GetNeededSize(glyph)};
    if (m_Packing == kGlyphPackContactPoint)
    {
        // With 0 every rectangle counts as new, so contacts are summed from all used places and
        // none are read from an earlier round.
        FindNeighbours(0);
        FindPlaceWithMostContact(sizeClass);
    }
    else
        LookAtAllPlaces(sizeClass);
    // GetBestPlace reads the last entry of `places`, so there must be one.
    if (sizeClass.placeCount == 0 || sizeClass.size.height == 0)
        return false;
    // `corner` refers into the free list, which Take rewrites. So the place is copied out first.
    const GlyphRect& corner = GetBestPlace(sizeClass);
    const GlyphRect place = {corner.x, corner.y, sizeClass.size.width, sizeClass.size.height};
    PutGlyph(glyph, place);
    Take(place);
    return true;
}

// --- Many at once ---

/// Notes a place when it is among the best ones. Of places with equal scores, the first one counts as the better one.
void AtlasPacker::SizeClass::Add(const Score& score, uint32_t number)
{
    // A place that was dropped earlier may be just as good and come first, so this one can't be
    // listed even if there is room.
    if (score >= others)
        return;
    if (placeCount == std::size(places))
    {
        // The worst is at the front. With 9, 7, 5, 2 held, a 6 pushes out the 9 and gives 7, 6, 5,
        // 2 with `others` at 9; a 12 is dropped and only sets `others` to 12.
        others = std::max(score, places[0].score);
        if (score >= places[0].score)
            return;
        std::copy(places + 1, std::end(places), places);
        --placeCount;
    }
    uint32_t i = placeCount++;
    // Moving equal scores back as well leaves the earlier place nearer the end, where the best one
    // is read.
    for (; i > 0 && places[i - 1].score <= score; --i)
        places[i] = places[i - 1];
    places[i] = {score, number};
}

const GlyphRect& AtlasPacker::GetBestPlace(const SizeClass& sizeClass) const
{
    // Needs at least one listed place whose rectangle is still free; only then does the binary
    // search hit the exact number.
    const uint32_t number = sizeClass.places[sizeClass.placeCount - 1].number;
    return m_Space.free[std::lower_bound(m_FreeNumbers.begin(), m_FreeNumbers.end(), number) - m_FreeNumbers.begin()];
}

void AtlasPacker::LookAtPlaces(SizeClass& sizeClass, size_t first) const
{
    const Size size = sizeClass.size;
    // Goes in ascending order, since Add lets the first of equal scores win.
    for (size_t i = first; i < m_Space.free.size(); ++i)
    {
        const GlyphRect& free = m_Space.free[i];
        if (free.width >= size.width && free.height >= size.height)
            sizeClass.Add(ScorePlace(free, size), m_FreeNumbers[i]);
    }
}

void AtlasPacker::LookAtAllPlaces(SizeClass& sizeClass) const
{
    sizeClass.placeCount = 0;
    sizeClass.others = {};
    LookAtPlaces(sizeClass, 0);
}

/// A place in a free rectangle touches only what touches that. Of those that were free before, all but the last one
/// taken has been counted.
void AtlasPacker::FindNeighbours(size_t firstNew)
{
    m_Neighbours.clear();
    m_FreeContacts.clear();
    uint32_t last = 0;
    for (size_t i = 0; i < m_Space.free.size(); ++i)
    {
        const bool isNew = i >= firstNew;
        // Both lists ascend, and an old rectangle's number is in the previous list too, so one
        // forward walk finds them all.
        while (!isNew && m_LastFreeNumbers[last] != m_FreeNumbers[i])
            ++last;
        const GlyphRect* const end = m_Space.used.end();
        // For an old rectangle only the last used place is looked at. There is one, since only
        // Take makes firstNew larger than 0.
        for (const GlyphRect* used = isNew ? m_Space.used.begin() : end - 1; used != end; ++used)
            if (Touch(m_Space.free[i], *used))
                m_Neighbours.push_back(*used);
        m_FreeContacts.push_back({isNew ? kNew : last, uint32_t(m_Neighbours.size())});
    }
}

/// Call this after FindNeighbours.
void AtlasPacker::FindPlaceWithMostContact(SizeClass& sizeClass) const
{
    const auto [width, height] = sizeClass.size;
    dynamic_array<int32_t>& contacts = sizeClass.contacts;
    // Never shrinks: the list may have become shorter, while contacts[last] can still lie beyond
    // its new end.
    contacts.resize(std::max(contacts.size(), m_Space.free.size()));
    sizeClass.placeCount = 0;
    sizeClass.others = {};
    const GlyphRect* neighbour = m_Neighbours.begin();
    for (size_t i = 0; i < m_Space.free.size(); ++i)
    {
        const GlyphRect& free = m_Space.free[i];
        const auto [last, neighbourEnd] = m_FreeContacts[i];
        const GlyphRect* const end = m_Neighbours.begin() + neighbourEnd;
        if (free.width < width || free.height < height)
        {
            // The contact stays unset. That does no harm, because the rectangle keeps its size and
            // will be too small for this class in later rounds too.
            neighbour = end;
            continue;
        }
        const GlyphRect place = {free.x, free.y, width, height};
        int32_t contact = last == kNew ? GetContactWithBorder(place) : contacts[last];
        for (; neighbour != end; ++neighbour)
            contact += GetContactBetween(place, *neighbour);
        contacts[i] = contact; // in place, since those still to be read lie behind
        // Negated because less is better. Equal contacts go to the rectangle that comes first.
        sizeClass.Add({-contact, 0}, m_FreeNumbers[i]);
    }
}

/// Chooses the size class with the best place among all glyphs that are left. It looks at no glyph from `end` on.
AtlasPacker::SizeClass* AtlasPacker::ChooseBest(dynamic_array<SizeClass>& sizeClasses, uint32_t end)
{
    SizeClass* choice = nullptr;
    Score best;
    const auto isBetter = [&](const SizeClass& sizeClass)
    {
        const Score& score = sizeClass.GetBestScore();
        // The worst score means that nothing fits. `first` is the lowest index left in its class,
        // so one comparison with `end` is enough.
        if (score == Score() || sizeClass.first >= end)
            return false;
        if (!choice)
            return true;
        if (m_Packing == kGlyphPackBottomLeft && score.primary != best.primary)
            return score.primary > best.primary; // the one that reaches highest goes first
        return score < best || (score == best && sizeClass.first < choice->first);
    };
    const auto consider = [&](SizeClass& sizeClass)
    {
        if (!isBetter(sizeClass))
            return;
        best = sizeClass.GetBestScore();
        choice = &sizeClass;
    };

    if (m_Packing == kGlyphPackContactPoint)
        FindNeighbours(m_FirstNew);
    dynamic_array<SizeClass*> uncertain(kMemTempAlloc);
    for (SizeClass& sizeClass : sizeClasses)
    {
        // Classes whose glyphs all come after `end` aren't skipped: their places and contacts must
        // follow every Take, or the next round would build on stale ones.
        if (sizeClass.first == kNoGlyph || sizeClass.size.width == 0)
            continue;
        if (m_Packing == kGlyphPackContactPoint)
            FindPlaceWithMostContact(sizeClass);
        else
        {
            // Only the best place has to be free. Lost ones further down stay until they become
            // the last. Scores of old rectangles don't change, so only new ones are added.
            while (sizeClass.placeCount != 0 && m_IsGone[sizeClass.places[sizeClass.placeCount - 1].number])
                --sizeClass.placeCount;
            LookAtPlaces(sizeClass, m_FirstNew);
        }
        if (sizeClass.IsCertain())
            consider(sizeClass);
        else
            uncertain.push_back(&sizeClass);
    }
    // `others` is a lower bound: if even that isn't better than the choice, a full search can't
    // help. For bottom-left the higher score wins, so the bound proves nothing and each one is
    // searched.
    for (SizeClass* sizeClass : uncertain)
        if (m_Packing == kGlyphPackBottomLeft || isBetter(*sizeClass))
        {
            LookAtAllPlaces(*sizeClass);
            consider(*sizeClass);
        }
    return choice;
}

dynamic_array<AtlasPacker::SizeClass> AtlasPacker::SortBySize(const dynamic_array<GlyphMarshallingStruct>& glyphs,
                                                              dynamic_array<uint32_t>& nextOfSize) const
{
    dynamic_array<SizeClass> sizeClasses(kMemTempAlloc);
    sizeClasses.push_back({.size = {0, 0}}); // for all that take no room
    core::hash_map<uint64_t, uint32_t> classOfSize(kMemTempAlloc);
    for (uint32_t i = 0; i < glyphs.size(); ++i)
    {
        const Size size = GetNeededSize(glyphs[i]);
        uint32_t index = 0;
        if (size.width != 0 && size.height != 0)
        {
            const uint64_t key = uint64_t(size.width) << 32 | uint32_t(size.height);
            const auto [entry, isNew] = classOfSize.try_emplace(key, uint32_t(sizeClasses.size()));
            index = entry->second;
            if (isNew)
                sizeClasses.push_back({.size = size});
        }
        // Taken only after the push_back above, which may move the elements. Glyphs are appended
        // in ascending order, so each chain starts with its lowest index.
        SizeClass& sizeClass = sizeClasses[index];
        (sizeClass.first == kNoGlyph ? sizeClass.first : nextOfSize[sizeClass.last]) = i;
        sizeClass.last = i;
    }
    return sizeClasses;
}

void AtlasPacker::PackMany(dynamic_array<GlyphMarshallingStruct>& glyphsToAdd,
                           dynamic_array<GlyphMarshallingStruct>& glyphsAdded)
{
    const float total = float(glyphsToAdd.size() + glyphsAdded.size());
    // SortBySize writes only the links between glyphs, so the last of each chain keeps kNoGlyph as
    // its end.
    dynamic_array<uint32_t> nextOfSize(glyphsToAdd.size(), kNoGlyph, kMemTempAlloc);
    dynamic_array<uint8_t> isAdded(glyphsToAdd.size(), 0, kMemTempAlloc);
    dynamic_array<SizeClass> sizeClasses = SortBySize(glyphsToAdd, nextOfSize);
    SizeClass& withoutRoom = sizeClasses[0];

    while (!LongOperation::IsCancelled())
    {
        // One that takes no room is placed as soon as it is looked at, where the best one before it would go.
        const uint32_t end = withoutRoom.first;
        SizeClass* best = ChooseBest(sizeClasses, end);
        if (!best && end == kNoGlyph)
            break;
        SizeClass& chosen = end == kNoGlyph ? *best : withoutRoom;
        // Takes the first glyph off its chain and makes the next one the first.
        const uint32_t index = std::exchange(chosen.first, nextOfSize[chosen.first]);
        // Without any fitting glyph before it, one that takes no room goes to the default corner.
        // This is a copy, as Take changes the free list.
        const GlyphRect corner = best ? GetBestPlace(*best) : GlyphRect();
        const GlyphRect place = {corner.x, corner.y, chosen.size.width, chosen.size.height};

        PutGlyph(glyphsToAdd[index], place);
        Take(place);
        glyphsAdded.push_back(glyphsToAdd[index]);
        isAdded[index] = true;
        // The first class stays, as withoutRoom refers to it. The order of the others may change,
        // since ChooseBest settles ties by glyph index.
        if (chosen.first == kNoGlyph && &chosen != &withoutRoom)
            sizeClasses.erase_swap_back(&chosen);
        LongOperation::SetProgress(float(glyphsAdded.size()) / total);
    }

    // Glyphs that found no place stay in the list in their old order, also after a cancel.
    size_t count = 0;
    for (size_t i = 0; i < glyphsToAdd.size(); ++i)
        if (!isAdded[i])
            glyphsToAdd[count++] = glyphsToAdd[i];
    glyphsToAdd.resize(count);
}

// --- What scripts call ---

bool FontEngine::TryPackGlyphInAtlas(GlyphMarshallingStruct& glyph, const GlyphRendering& rendering,
                                     GlyphPackingMode packing, int32_t atlasWidth, int32_t atlasHeight,
                                     GlyphAtlasSpace& space)
{
    return AtlasPacker(space, rendering, packing, atlasWidth, atlasHeight).Pack(glyph);
}

bool FontEngine::TryPackGlyphsInAtlas(dynamic_array<GlyphMarshallingStruct>& glyphsToAdd,
                                      dynamic_array<GlyphMarshallingStruct>& glyphsAdded,
                                      const GlyphRendering& rendering, GlyphPackingMode packing, int32_t atlasWidth,
                                      int32_t atlasHeight, GlyphAtlasSpace& space)
{
    LongOperation operation(LongOperation::kPacking);
    AtlasPacker(space, rendering, packing, atlasWidth, atlasHeight).PackMany(glyphsToAdd, glyphsAdded);
    // True only if every glyph found a place.
    if (!operation.IsCancelled())
        return glyphsToAdd.empty();
    // A cancel also drops glyphs that were in glyphsAdded before the call. With `free` empty,
    // nothing can be placed until the space is filled again.
    glyphsToAdd.clear();
    glyphsAdded.clear();
    space.free.clear();
    space.used.clear();
    return false;
}
