#pragma once

#include "Modules/FontEngine/OpenType/TableView.h"
#include "Modules/FontEngine/OpenTypeLayout.h"

using FontFaceHandle = struct FT_FaceRec_*; // FreeType's

/// The substitutions or the positions of a face. Its lists are read at once, the records of its lookups when somebody
/// asks for them.
struct LayoutTable
{
    /// A kind of its own: a lookup of extensions has the last one's.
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

    /// Takes a table of a font file. Nothing is read of versions other than 1.0 and 1.1.
    void Read(LookupKind table, const uint8_t* data, size_t size);
    TableView GetView() const { return TableView(bytes.data(), bytes.size()); }

    dynamic_array<uint8_t> bytes{kMemFontEngine};
    dynamic_array<OTL_Script> scripts{kMemFontEngine};
    dynamic_array<OTL_Feature> features{kMemFontEngine};
    dynamic_array<Lookup> lookups{kMemFontEngine};
};

struct FaceLayout
{
    /// Returns FreeType's error when the face's tables are damaged.
    int32_t Read(FontFaceHandle face);

    LayoutTable substitutions;
    LayoutTable positions;
    bool isRead = false;
};

/// The layout of the chosen face. When it is null, `error` tells why.
const FaceLayout* GetFaceLayout(int32_t& error);
