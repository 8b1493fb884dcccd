#pragma once

#include "Modules/WebRequest/DownloadHandler.h"

#include <memory>

class Image;
class Texture2D;

/// Makes a texture of a PNG or JPG file that comes. Until a script takes it, the texture goes with the handler.
class DownloadHandlerTexture final : public DownloadHandlerBuffer
{
public:
    DownloadHandlerTexture(MemLabelId label, bool isReadable);

    /// Null when the file is damaged. Once done, on the main thread.
    Texture2D* TakeTexture();

    void OnContentReceived() override;
    bool CompletesOnMainThread() const override { return true; }
    void CompleteContent() override;

    WebError GetErrorCode() const override { return HasFailed() ? kWebErrorDataProcessing : kWebErrorNone; }
    core::string GetErrorMessage() const override
    {
        return HasFailed() ? "Failed to create texture from downloaded bytes" : "";
    }

private:
    ~DownloadHandlerTexture() override;

    bool HasFailed() const { return m_IsDone && m_TextureID == 0; }

    const bool m_IsReadable;
    std::unique_ptr<Image> m_Image; // between the two steps
    std::atomic<int32_t> m_TextureID{0};
    bool m_IsTaken = false;
};
