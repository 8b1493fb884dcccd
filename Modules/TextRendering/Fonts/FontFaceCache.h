#pragma once

#include "Modules/TextRendering/Fonts/FontData.h"
#include "Modules/TextRendering/Fonts/SystemFonts.h"

#include <map>

using FontFaceHandle = struct FT_FaceRec_*; // a face of FreeType

/// The faces that a font has opened. They stay open as long as the font lives.
class FontFaceCache
{
public:
    FontFaceCache() = default;
    FontFaceCache(const FontFaceCache&) = delete;
    ~FontFaceCache();

    bool HasOwnFace() const { return bool(m_Data); }
    /// Opens the font's own file, and forgets the faces that were asked for before. Returns the family's name, which
    /// lives as long as the cache. Returns null if the file can't be read.
    const char* AddOwnFace(const FontDataRef& data);
    /// Returns nothing if nobody has asked for the key yet. The face is null if it could not be opened.
    const FontFaceHandle* Find(const FontFaceKey& key) const;
    FontFaceHandle OpenSystemFont(const FontFaceKey& key);

private:
    void Add(const FontFaceKey& key, FontFaceHandle face);
    void CloseFaces();

    struct FT_LibraryRec_* m_Library = nullptr; // held while there are faces: fonts may outlive the engine's own hold
    std::map<FontFaceKey, FontFaceHandle> m_Faces;
    FontDataRef m_Data; // our own faces are read from it
};
