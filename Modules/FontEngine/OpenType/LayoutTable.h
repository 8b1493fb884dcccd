#pragma once

#include "Modules/FontEngine/OpenType/TableView.h"
#include "Modules/FontEngine/OpenTypeLayout.h"

using FontFaceHandle = struct FT_FaceRec_*; // a face of FreeType

/// The substitutions or the positions of a face. Its lists are read at once, the records of its lookups when somebody
/// asks for them.
struct LayoutTable
{
    /// A subtable has a kind of its own. If a lookup has extensions, its kind is that of the last one.
    struct Subtable
    {
        uint32_t kind;
        uint32_t offset; ///< in `bytes`
    };
    struct Lookup
    {
        OTL_Lookup lookup;
        dynamic_array<Subtable> subtables{kMemFontEngine};
    };

    /// Reads a table of a font file. Versions other than 1.0 and 1.1 are ignored.
    void Read(LookupKind table, const uint8_t* data, size_t size);
    TableView GetView() const { return TableView(bytes.data(), bytes.size()); }

    dynamic_array<uint8_t> bytes{kMemFontEngine};
    dynamic_array<OTL_Script> scripts{kMemFontEngine};
    dynamic_array<OTL_Feature> features{kMemFontEngine};
    dynamic_array<Lookup> lookups{kMemFontEngine};
};

struct FaceLayout
{
    /// Returns FreeType's error if the face's tables are damaged.
    int32_t Read(FontFaceHandle face);

    LayoutTable substitutions;
    LayoutTable positions;
    bool isRead = false;
};

/// Returns the layout of the chosen face. If it is null, `error` tells why.
const FaceLayout* GetFaceLayout(int32_t& error);
