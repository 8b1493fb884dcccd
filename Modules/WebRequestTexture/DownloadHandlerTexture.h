#pragma once

#include "Modules/WebRequest/DownloadHandler.h"

#include <memory>

class Image;
class Texture2D;

/// Makes a texture from a PNG or JPG file that arrives. The texture goes with the handler unless a script takes it.
class DownloadHandlerTexture final : public DownloadHandlerBuffer
{
public:
    DownloadHandlerTexture(MemLabelId label, bool isReadable);

    /// The texture, or null when the file is damaged. Call it when the request is done, on the main thread.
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
