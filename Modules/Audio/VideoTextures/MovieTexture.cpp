#include "Modules/Audio/VideoTextures/MovieTexture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(MovieTexture, "Audio")

/// Its texture is stored as a part of it.
struct StoredMovieTexture
{
    static const char* GetTypeString() { return MovieTexture::kClassName; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        texture.Texture::Transfer(transfer);
    }

    MovieTexture& texture;
};

template <class TransferFunction>
void MovieTexture::Transfer(TransferFunction& transfer)
{
    StoredMovieTexture stored{*this};
    transfer.Transfer(stored, "Base");
}
IMPLEMENT_OBJECT_TRANSFER(MovieTexture)
