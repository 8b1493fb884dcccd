/*
 * Reads the substitution and positioning tables of a face into lists of scripts, features and
 * lookups. FreeType checks the tables first; then each is copied, and its subtables are noted only
 * by kind and offset, for the record readers to visit later. GetFaceLayout is the way in: it does
 * this at the first request for a face and keeps the result with that face in the cache. The
 * engine's other functions here copy parts of that result for their callers.
 */
#include "Modules/FontEngine/OpenType/LayoutTable.h"

#include "Modules/FontEngine/Faces/FaceCache.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"

#include FT_OPENTYPE_VALIDATE_H
#include FT_TRUETYPE_TABLES_H
#include FT_TRUETYPE_TAGS_H

static core::string ReadTag(const TableView& table, size_t place)
{
    // A tag is four characters in two 16-bit numbers, the upper byte first: 0x6B65 and 0x726E give
    // "kern".
    const char tag[] = {char(table.GetU16(place) >> 8), char(table.GetU16(place)), char(table.GetU16(place + 2) >> 8),
                        char(table.GetU16(place + 2)), '\0'};
    return core::string(tag);
}

/// How long a list is. Damaged tables may have the same one any number of times: there is room for so many elements.
static uint32_t TakeCount(uint32_t count, uint32_t& room)
{
    // With a count of 5 and room for 3, the list gets 3 elements, and later lists that share the
    // room get none.
    count = std::min(count, room);
    room -= count;
    return count;
}

static dynamic_array<uint32_t> ReadIndexes(const TableView& table, size_t countPlace, uint32_t& room)
{
    const uint32_t count = TakeCount(table.GetCount(countPlace, countPlace + 2, 2), room);
    dynamic_array<uint32_t> indexes;
    for (uint32_t i = 0; i < count; ++i)
        indexes.push_back(table.GetU16(countPlace + 2 + 2 * i));
    return indexes;
}

static void ReadFeatures(const TableView& list, dynamic_array<OTL_Feature>& features, uint32_t& room)
{
    // An entry has six bytes, a tag of four and an offset of two, and the entries begin after the
    // count. In the feature itself, the count of lookups stands at 2, behind another offset.
    for (uint32_t i = 0; i < list.GetCount(0, 2, 6); ++i)
        features.push_back({ReadTag(list, 2 + 6 * i), ReadIndexes(list.Follow(6 + 6 * i), 2, room)});
}

static void ReadScripts(const TableView& list, dynamic_array<OTL_Script>& scripts, uint32_t& room)
{
    for (uint32_t i = 0; i < list.GetCount(0, 2, 6); ++i)
    {
        OTL_Script& script = scripts.emplace_back();
        script.tag = ReadTag(list, 2 + 6 * i);
        const TableView table = list.Follow(6 + 6 * i);
        // The default language has no tag in the font, so it is listed as "DFLT". Its count stands
        // at 4, behind the number of a required feature, which isn't kept.
        if (const TableView common = table.Follow(0))
            script.languages.push_back({"DFLT", ReadIndexes(common, 4, room)});
        // Languages use up room too, since many scripts may point to the same table.
        const uint32_t count = TakeCount(table.GetCount(2, 4, 6), room);
        for (uint32_t j = 0; j < count; ++j)
            script.languages.push_back({ReadTag(table, 4 + 6 * j), ReadIndexes(table.Follow(8 + 6 * j), 4, room)});
    }
}

/// Looks through an extension, which only says where the subtable lies, and of which kind it is.
static LayoutTable::Subtable FindSubtable(LookupKind table, uint32_t kind, TableView subtable, const uint8_t* begin)
{
    if (kind == kExtensionSubstitution || kind == kExtensionPositioning)
    {
        // The kind must be read before the next line replaces the view. The 32-bit offset counts
        // from the extension itself: one at 0x100 that says 0x20 leads to 0x120.
        kind = table + subtable.GetU16(2);
        subtable = subtable.From(subtable.GetU32(4));
    }
    // Offsets count from the start of the table's own bytes, so they don't depend on where these
    // lie in memory. UINT32_MAX marks a subtable that isn't there.
    return {kind, subtable ? uint32_t(subtable.GetData() - begin) : UINT32_MAX};
}

static void ReadLookups(LookupKind table, const TableView& list, const uint8_t* begin,
                        dynamic_array<LayoutTable::Lookup>& lookups, uint32_t& room)
{
    for (uint32_t i = 0; i < list.GetCount(0, 2, 2); ++i)
    {
        const TableView lookup = list.Follow(2 + 2 * i);
        const uint32_t kind = table + lookup.GetU16(0);
        LayoutTable::Lookup& result = lookups.emplace_back();
        result.lookup = {kind, lookup.GetU16(2), 0};
        const uint32_t count = TakeCount(lookup.GetCount(4, 6, 2), room);
        for (uint32_t j = 0; j < count; ++j)
        {
            const LayoutTable::Subtable subtable = FindSubtable(table, kind, lookup.Follow(6 + 2 * j), begin);
            // Makes an extension appear as the kind it leads to, which ReadLookup in turn relies
            // on. The last subtable decides; a lookup without subtables keeps its own type.
            result.lookup.type = subtable.kind;
            result.subtables.push_back(subtable);
        }
    }
}

void LayoutTable::Read(LookupKind table, const uint8_t* data, size_t size)
{
    // The copy comes first because the caller frees the data soon after, while the subtables are
    // read from these bytes much later.
    bytes.assign(data, data + size);
    const TableView view = GetView();
    constexpr uint32_t kVersion = 0x00010000;
    // Ignoring the lowest bit lets versions 1.0 and 1.1 pass. With another version the lists stay
    // empty.
    if ((view.GetU32(0) & ~1U) != kVersion)
        return;
    // Scripts, features and lookups share this room of 1048576 elements, and take from it in that
    // order.
    uint32_t room = 1 << 20;
    ReadScripts(view.Follow(4), scripts, room);
    ReadFeatures(view.Follow(6), features, room);
    ReadLookups(table, view.Follow(8), bytes.data(), lookups, room);
}

// --- Of a face ---

/// FreeType doesn't tell how long the table is that it has checked.
static void ReadCheckedTable(FT_Face face, FT_ULong tag, FT_Bytes data, LookupKind kind, LayoutTable& table)
{
    FT_ULong size = 0;
    // Without a buffer and with a size of 0, this call only reports the length. If the face lacks
    // the table, or its length can't be found, the lists stay empty.
    if (data && FT_Load_Sfnt_Table(face, tag, 0, nullptr, &size) == 0)
        table.Read(kind, data, size);
}

static void WarnOfContextualPositioning(const LayoutTable& positions)
{
    // No record type exists for this kind, so such lookups give no records. The log names the
    // lookup's index and the subtable's format.
    for (size_t i = 0; i < positions.lookups.size(); ++i)
        for (const LayoutTable::Subtable& subtable : positions.lookups[i].subtables)
            if (subtable.kind == kContextualPositioning)
                SubmitLogFormat(kWarning, 0, "", 0, "Lookup[%d] - Contextual Positioning Subtable: Format %d",
                                int32_t(i), int32_t(positions.GetView().From(subtable.offset).GetU16(0)));
}

int32_t FaceLayout::Read(FT_Face face)
{
    FT_Bytes base = nullptr, definitions = nullptr, gpos = nullptr, gsub = nullptr, justification = nullptr;
    // FreeType hands the tables over in this order, with GPOS before GSUB, and leaves it to the
    // caller to free them.
    if (const FT_Error error =
            FT_OpenType_Validate(face, FT_VALIDATE_OT, &base, &definitions, &gpos, &gsub, &justification))
        return error;
    ReadCheckedTable(face, TTAG_GSUB, gsub, kSubstitutionTable, substitutions);
    ReadCheckedTable(face, TTAG_GPOS, gpos, kPositioningTable, positions);
    // Freeing must wait until both tables have been copied above. The three that aren't read have
    // to be freed as well.
    for (const FT_Bytes table : {base, definitions, gsub, gpos, justification})
        FT_OpenType_Free(face, table);
    WarnOfContextualPositioning(positions);
    // Set only at the end, so after a failed check the next request tries again.
    isRead = true;
    return 0;
}

const FaceLayout* GetFaceLayout(int32_t& error)
{
    FontEngineState& state = g_FontEngine;
    if (!state.face)
    {
        error = FontEngine::kNoLayoutFace;
        return nullptr;
    }
    // The chosen face must be in the cache under this key, as the result of the search isn't
    // checked. The returned pointer leads into that entry, so it must not be used once the entry
    // is gone.
    FaceLayout& layout = state.faces.find(state.faceKey)->second.layout;
    error = layout.isRead ? 0 : layout.Read(state.face);
    state.lastError = error;
    return error == 0 ? &layout : nullptr;
}

OTL_Table FontEngine::GetOpenTypeLayoutTable(uint32_t table)
{
    int32_t error;
    const FaceLayout* layout = GetFaceLayout(error);
    if (!layout)
        return {};
    // Any number other than kSubstitutionTable selects the positions.
    const LayoutTable& chosen = table == kSubstitutionTable ? layout->substitutions : layout->positions;
    OTL_Table result = {chosen.scripts, chosen.features, {}};
    for (const LayoutTable::Lookup& lookup : chosen.lookups)
        result.lookups.push_back(lookup.lookup);
    return result;
}

dynamic_array<OTL_Lookup> FontEngine::GetOpenTypeLayoutLookups()
{
    dynamic_array<OTL_Lookup> lookups = GetOpenTypeLayoutTable(kSubstitutionTable).lookups;
    const dynamic_array<OTL_Lookup> positions = GetOpenTypeLayoutTable(kPositioningTable).lookups;
    // Substitutions come first, so an index into this joined list isn't the index within a table:
    // after five substitutions, position lookup 0 stands at 5.
    lookups.insert(lookups.end(), positions.begin(), positions.end());
    return lookups;
}
