#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Files/AsyncTextureLoadHandle.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/TextureCreateRequest.h"
#include "Runtime/GfxDevice/TextureFormat.h"
#include "Runtime/Graphics/GLTextureSettings.h"

#include <memory>

class Texture;

/// A load of a texture whose data lies in a resource file. Texture::FillAsyncUploadDescCommon says what is wanted; the
/// rest belongs to the load.
struct AsyncTextureLoadData
{
    core::string name; ///< of the texture
    core::string path; ///< as it can be opened
    uint64_t fileOffset = 0;
    uint64_t dataSize = 0; ///< of an image; for a cube, of all its faces
    uint32_t imageCount = 1;

    TextureID textureID = kNoTextureID;
    TextureID newTextureID = kNoTextureID; ///< under which the device made the texture early, if that is another
    TextureDimension dimension = kTexDim2D;
    int width = 0;
    int height = 0;
    int depth = 1; ///< slices of an array, cubes of an array of cubes
    int mipCount = 1;
    int mipsToDrop = 0;  ///< the largest ones. Flat textures have left them out of the data, cubes have not
    int mipmapLimit = 0; ///< how many the settings leave out, those to drop among them
    GraphicsFormat format = kFormatNone;
    GraphicsFormat fallbackFormat = kFormatNone;
    TextureFormat textureFormat = kTextureFormatNone; ///< a crunched one says that the data must be unpacked
    uint64_t faceSize = 0;                            ///< of a cube, with its mip levels
    uint64_t sliceSize = 0;                           ///< of an array
    GLTextureSettings settings;
    uint32_t uploadFlags = 0; ///< TextureUploadFlags
    bool hasMipMaps = false;

    bool createsEarly = false;   ///< the device can make the texture while the data is still on its way ...
    bool writesDirectly = false; ///< ... and lets jobs write into it
    bool createsAtOnce = false;  ///< without waiting for textures that came earlier
    bool isForCertainPlatform = false;
    Texture* textureToNotify = nullptr; ///< told when the file has been read

    // The rest belongs to the load itself.
    void* data = nullptr;
    void* extra = nullptr; ///< room for the faces of a cube without the dropped levels
    struct FreeUnpacked
    {
        void operator()(void* data) const;
    };
    std::unique_ptr<void, FreeUnpacked> unpacked;
    bool isDamaged = false;
    uint64_t earlyTexture = 0; ///< the device's own number for it
    std::unique_ptr<TextureUploadDesc> earlyDesc;
    uint64_t writeTarget = 0;
    JobFence written;
};

// Textures whose data lies in a resource file come to the graphics device without holding up anybody. The upload
// manager reads; jobs unpack crunched data, and drop the largest levels of cubes; the thread that owns the device makes
// the texture.
//
//     m_Load = BeginAsyncTextureLoad(*this, mipsToDrop);
//     ...
//     if (m_Load.IsDone())

/// Begins to load the texture. Texture::SignalAsyncUploadDone is called when the file has been read, even if that
/// failed.
AsyncTextureLoadHandle BeginAsyncTextureLoad(Texture& texture, int mipsToDrop);

/// Changes the settings of a texture that is being loaded.
void ChangeSettingsOfAsyncLoad(TextureID texture, const GLTextureSettings& settings);

/// Call it when a texture goes while it is being loaded. The device forgets it, and others may have its number, as soon
/// as the load and what was drawn with the texture are done.
AsyncTextureLoadHandle DeleteTextureAfterAsyncLoad(TextureID texture, const AsyncTextureLoadHandle& pending);
