#pragma once

#include "Modules/TextRendering/Fonts/FontData.h"
#include "Modules/TextRendering/Fonts/SystemFonts.h"

#include <map>

using FontFaceHandle = struct FT_FaceRec_*; // FreeType's

/// The faces that a font has opened. They stay open as long as the font lives.
class FontFaceCache
{
public:
    FontFaceCache() = default;
    FontFaceCache(const FontFaceCache&) = delete;
    ~FontFaceCache();

    bool HasOwnFace() const { return bool(m_Data); }
    /// Opens the font's own file, and forgets what others have asked for before. Returns the family's name, which lasts
    /// as long as the cache. Null when the file can't be read.
    const char* AddOwnFace(const FontDataRef& data);
    /// Nothing when nobody has asked for the key yet. The face is null when it could not be opened.
    const FontFaceHandle* Find(const FontFaceKey& key) const;
    FontFaceHandle OpenSystemFont(const FontFaceKey& key);

private:
    void Add(const FontFaceKey& key, FontFaceHandle face);
    void CloseFaces();

    struct FT_LibraryRec_* m_Library = nullptr; // held while there are faces: fonts may outlive the engine's own hold
    std::map<FontFaceKey, FontFaceHandle> m_Faces;
    FontDataRef m_Data; // of our own faces
};
