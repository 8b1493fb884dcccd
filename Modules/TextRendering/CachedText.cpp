#include "Modules/TextRendering/CachedText.h"

#include "Modules/TextRendering/FontImpl.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/UnicodeConversion.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxBuffer.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>
#include <cstring>

static StaticVertexFormat s_Format(1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0);

static ProfilerMarker s_Render("TextRendering.Render", kProfilerGui);

CachedText::CachedText(const TextRequest& request)
    : m_Request(request), m_FontInstanceID(Object::PointerToID(request.font))
{
    UTF16String text;
    text.Borrow(request.text, request.length);
    m_Text = text;
    m_Request.text = m_Text.GetText();
    m_Request.font = nullptr; // it may go
    if (request.font)
        Layout(*request.font);
}

CachedText::~CachedText()
{
    if (GfxDevice* device = GetUncheckedGfxDevice())
        for (GfxBuffer* buffer : {m_VertexBuffer, m_IndexBuffer})
            if (buffer)
                device->DeleteBuffer(buffer);
}

Font* CachedText::GetFont() const
{
    return PPtr<Font>(m_FontInstanceID);
}

bool CachedText::IsAskedForBy(const TextRequest& request) const
{
    const TextRequest& own = m_Request;
    return m_FontInstanceID == Object::PointerToID(request.font) && own.length == request.length &&
           (request.anchor == TextRequest::kAnyAnchor ||
            (own.anchor == request.anchor && own.alignment == request.alignment)) &&
           own.color == request.color && own.width == request.width && own.fontSize == request.fontSize &&
           own.fontStyle == request.fontStyle && own.richText == request.richText &&
           own.snapToPixels == request.snapToPixels && own.pixelDensity == request.pixelDensity &&
           own.tabSize == request.tabSize && own.lineSpacing == request.lineSpacing &&
           std::equal(own.text, own.text + own.length, request.text);
}

void CachedText::MarkUsed()
{
    m_LastUsedFrame = GetTimeManager().GetRenderFrameCount();
}

bool CachedText::IsExpired() const
{
    const auto age = int32_t(GetTimeManager().GetRenderFrameCount() - m_LastUsedFrame);
    return age > int32_t(m_Request.keepFrames);
}

void CachedText::Layout(Font& font)
{
    constexpr float kRoundingError = 0.01F; // a text fits into its own width
    const TextSettings settings = {.color = m_Request.color,
                                   .fontSize = m_Request.fontSize,
                                   .fontStyle = m_Request.fontStyle,
                                   .widthLimit = m_Request.width > 0.0F ? m_Request.width + kRoundingError : 0.0F,
                                   .richText = m_Request.richText,
                                   .alignment = m_Request.alignment,
                                   .tabSize = int32_t(m_Request.tabSize),
                                   .lineSpacing = m_Request.lineSpacing,
                                   .snapToPixels = m_Request.snapToPixels,
                                   .pixelDensity = m_Request.pixelDensity};
    TextFormatter formatter(m_Request.text, m_Request.length, font.GetImpl(), settings, m_Vertices);
    formatter.Prepare();
    formatter.Format();
    formatter.GroupByMaterial();
    m_Bounds = formatter.GetBounds();
    m_Cursors = formatter.GetCursors();
    m_Hidden = formatter.GetHiddenCharacters();
    formatter.GetQuadCounts(m_QuadCounts);
    formatter.GetLinkRects(m_LinkRects);
}

// --- Drawing ---

void WriteQuadIndices(uint32_t firstVertex, uint32_t quadCount, uint16_t* indices)
{
    for (uint32_t v = firstVertex; v != firstVertex + 4 * quadCount; v += 4)
        for (const uint32_t corner : {v + 1, v + 2, v, v + 2, v + 3, v})
            *indices++ = uint16_t(corner);
}

bool CachedText::CreateBuffers(GfxDevice& device)
{
    constexpr size_t kMostVertices = 0x10000; // with 16-bit indices
    if (m_VertexBuffer)
        return true;
    if (m_Vertices.size() > kMostVertices)
        return false;
    const auto quadCount = uint32_t(m_Vertices.size() / 4);
    dynamic_array<uint16_t> indices(kMemTempAlloc);
    indices.resize_uninitialized(size_t(6) * quadCount);
    WriteQuadIndices(0, quadCount, indices.data());
    m_VertexBuffer = device.CreateAndInitBuffer({.size = m_Vertices.size() * sizeof(TextMeshVertex),
                                                 .stride = sizeof(TextMeshVertex),
                                                 .target = kGfxBufferVertex},
                                                m_Vertices.data());
    if (!m_VertexBuffer)
        return false;
    m_IndexBuffer = device.CreateAndInitBuffer(
        {.size = indices.size() * sizeof(uint16_t), .stride = sizeof(uint16_t), .target = kGfxBufferIndex},
        indices.data());
    if (m_IndexBuffer)
        return true;
    device.DeleteBuffer(m_VertexBuffer);
    m_VertexBuffer = nullptr;
    return false;
}

void CachedText::Draw(GfxDevice& device, uint32_t channels, uint32_t material)
{
    if (material >= m_QuadCounts.size() || m_QuadCounts[material] == 0)
        return;
    const ProfilerMarker::AutoSample sample(s_Render);
    uint32_t firstQuad = 0;
    for (uint32_t i = 0; i < material; ++i)
        firstQuad += m_QuadCounts[i];
    const uint32_t quadCount = m_QuadCounts[material];
    bool usesDefaultStream;
    VertexDeclaration* declaration = s_Format->GetVertexDeclaration(device, channels, usesDefaultStream);

    if (m_WasDrawn && CreateBuffers(device))
    {
        GfxBuffer* const streams[] = {m_VertexBuffer, device.GetDefaultVertexBuffer(0)};
        const DrawBuffersRange range = {.firstIndexByte = firstQuad * 6 * uint32_t(sizeof(uint16_t)),
                                        .indexCount = quadCount * 6,
                                        .firstVertex = firstQuad * 4,
                                        .vertexCount = quadCount * 4};
        device.DrawBuffersWithArgs(m_IndexBuffer, 0, streams, nullptr, usesDefaultStream ? 2 : 1, &range, 1,
                                   declaration);
        return;
    }
    DynamicVBO& vbo = device.GetDynamicVBO();
    DynamicVBO::Chunk chunk;
    if (!vbo.GetChunk(sizeof(TextMeshVertex), quadCount * 4, 0, 0, kPrimitiveQuads, chunk))
        return;
    memcpy(chunk.vertices, m_Vertices.data() + size_t(4) * firstQuad, size_t(4) * quadCount * sizeof(TextMeshVertex));
    vbo.ReleaseChunk(quadCount * 4, 0);
    vbo.DrawChunk(declaration, usesDefaultStream);
    m_WasDrawn = true;
}

// --- Questions ---

Vector2f CachedText::GetOffset(const Rectf& rect) const
{
    const int32_t anchor = m_Request.anchor;
    if (anchor < 0 || anchor > 8)
        return Vector2f::kZero;
    return Vector2f(rect.x + rect.width * float(anchor % 3) / 2.0F,
                    rect.y + (rect.height - m_Bounds.height) * float(anchor / 3) / 2.0F);
}

Vector2f CachedText::GetCursorPosition(const Rectf& rect, int32_t index) const
{
    constexpr int32_t kLastIndex = 16382;
    if (m_Cursors.empty())
        return GetOffset(rect);
    const int32_t last = std::min(int32_t(m_Cursors.size()) - 1, kLastIndex);
    return m_Cursors[std::clamp(index, 0, last)] + GetOffset(rect);
}

int32_t CachedText::GetCursorIndex(const Rectf& rect, const Vector2f& point) const
{
    constexpr float kFarAway = 10000.0F;
    const Font* font = GetFont();
    if (!font || m_Cursors.empty())
        return 0;
    const Vector2f place = point - GetOffset(rect);
    const float lineHeight = font->GetImpl().ScaleToSize(font->GetLineSpacing(), m_Request.fontSize);
    const auto last = int32_t(m_Cursors.size()) - 1;
    int32_t low = 0;
    int32_t high = last;
    while (low <= high)
    {
        const int32_t middle = (low + high) / 2;
        const Vector2f& cursor = m_Cursors[middle];
        const Vector2f& next = m_Cursors[std::min(middle + 1, last)];
        const Vector2f& previous = m_Cursors[std::max(middle - 1, 0)];
        const float right = next.y == cursor.y ? next.x : kFarAway;
        const float left = previous.y == cursor.y ? previous.x : -kFarAway;
        if (place.y - lineHeight >= cursor.y)
            low = middle + 1;
        else if (cursor.y > place.y)
            high = middle - 1;
        else if (place.x > (cursor.x + right) / 2.0F)
            low = middle + 1;
        else if ((cursor.x + left) / 2.0F > place.x)
            high = middle - 1;
        else
            return middle;
    }
    return std::max(high, 0);
}

core::string CachedText::GetVisibleText(int32_t from, int32_t to) const
{
    const auto begin = uint32_t(std::max(std::min(from, to), 0));
    const auto end = uint32_t(std::clamp(std::max(from, to), 0, int32_t(m_Request.length)));
    dynamic_array<uint16_t> visible(kMemTempAlloc);
    const uint32_t* hidden = std::lower_bound(m_Hidden.begin(), m_Hidden.end(), begin);
    for (uint32_t i = begin; i < end; ++i)
        if (hidden != m_Hidden.end() && *hidden == i)
            ++hidden;
        else
            visible.push_back(m_Request.text[i]);
    core::string text;
    core::ConvertUTF16ToUTF8String(visible.data(), visible.size(), text);
    return text;
}

dynamic_array<Rectf> CachedText::GetLinkRects(const Rectf& rect) const
{
    Vector2f offset = GetOffset(rect);
    if (m_Request.snapToPixels)
        offset = Vector2f(std::floor(offset.x + 0.5F), std::floor(offset.y + 0.5F));
    dynamic_array<Rectf> rects = m_LinkRects;
    for (Rectf& link : rects)
    {
        link.x += offset.x;
        link.y += offset.y;
    }
    return rects;
}
