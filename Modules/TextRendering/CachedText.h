#pragma once

#include "Modules/TextRendering/TextFormatter.h"
#include "Runtime/Core/UTF16String.h"
#include "Runtime/Modules/TextRenderingModuleInterface.h"

class GfxBuffer;
class GfxDevice;

/// A text that has been laid out, with its letters in the order of their materials. Ask TextRenderingModuleInterface
/// for one. To draw it, set the font's texture and each pass of the material:
///
///     const Vector2f place = text.GetOffset(rect); // of its origin
///     text.Draw(device, channelsOfThePass, materialIndex);
///
/// y goes down.
class CachedText
{
public:
    explicit CachedText(const TextRequest& request);
    CachedText(const CachedText&) = delete;
    ~CachedText();

    /// Says whether the request would give the same text. Its anchor and alignment have to be settled.
    bool IsAskedForBy(const TextRequest& request) const;

    Font* GetFont() const; ///< null if the font is gone
    const TextRequest& GetRequest() const { return m_Request; }
    const Rectf& GetBounds() const { return m_Bounds; }
    const dynamic_array<TextMeshVertex>& GetVertices() const { return m_Vertices; }
    const dynamic_array<uint32_t>& GetQuadCounts() const { return m_QuadCounts; } ///< a count for each material

    Vector2f GetOffset(const Rectf& rect) const;
    /// Draws the letters of one material. `channels` are those that the pass reads.
    void Draw(GfxDevice& device, uint32_t channels, uint32_t material);

    Vector2f GetCursorPosition(const Rectf& rect, int32_t index) const;
    int32_t GetCursorIndex(const Rectf& rect, const Vector2f& point) const;
    core::string GetVisibleText(int32_t from, int32_t to) const;
    dynamic_array<Rectf> GetLinkRects(const Rectf& rect) const;

    void MarkUsed();
    bool IsExpired() const;

private:
    void Layout(Font& font);
    bool CreateBuffers(GfxDevice& device);

    UTF16String m_Text;
    TextRequest m_Request; // without its text, which is stored above
    int32_t m_FontInstanceID;
    uint32_t m_LastUsedFrame = 0;

    dynamic_array<TextMeshVertex> m_Vertices;
    dynamic_array<uint32_t> m_QuadCounts;
    Rectf m_Bounds = {0.0F, 0.0F, 0.0F, 0.0F};
    dynamic_array<uint32_t> m_Hidden; // characters that belong to the markup
    dynamic_array<Vector2f> m_Cursors;
    dynamic_array<Rectf> m_LinkRects;

    // These are set from the second time that the text is drawn.
    bool m_WasDrawn = false;
    GfxBuffer* m_VertexBuffer = nullptr;
    GfxBuffer* m_IndexBuffer = nullptr;
};

/// Writes the indices of two triangles for each quad.
void WriteQuadIndices(uint32_t firstVertex, uint32_t quadCount, uint16_t* indices);

// These functions are for all texts that are kept.

CachedText* GetCachedText(TextRequest request);
void ClearCachedTexts();
/// Removes the texts that nobody has asked for lately.
void ExpireCachedTexts();
