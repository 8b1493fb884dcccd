/*
 * Draws a texture into a rectangle of a GUI, as one quad or, with borders, as a grid of nine. The
 * matrices, the screen size and the colour switch are shared state that stays from one draw to the
 * next, so they have to be set before drawing. A draw first writes its vertices into the dynamic
 * buffer, then fills one property sheet, and then draws the same chunk once for each pass.
 * Geometry and shader properties align the rectangle with the same function, so both mean the same
 * pixels.
 */
#include "Runtime/Camera/Blits/GUITexture.h"

#include "Runtime/Camera/Blits/BlitMaterials.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/SlantedMatrix.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_Draw("GUITexture.Draw", kProfilerRender);
static StaticVertexFormat s_Format(1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0);

// These two have to be inverse to each other: alignment takes a point to clip space with the
// first, rounds it there and brings it back with the second.
static Matrix4x4f s_GUIToClip = Matrix4x4f::identity;
static Matrix4x4f s_ClipToGUI = Matrix4x4f::identity;
// Until both sides are above 0, points are not aligned at all.
static Vector2f s_ScreenSize = {0, 0};
static bool s_ManualTex2SRGBEnabled = true;

// --- Pixels ---

void SetGUIMatrices(const Matrix4x4f& guiToClip, const Matrix4x4f& clipToGUI)
{
    s_GUIToClip = guiToClip;
    s_ClipToGUI = clipToGUI;
}

void SetGUIScreenSize(const Vector2f& size)
{
    s_ScreenSize = size;
}

bool GetManualTex2SRGBEnabled()
{
    return s_ManualTex2SRGBEnabled;
}

void SetManualTex2SRGBEnabled(bool enabled)
{
    s_ManualTex2SRGBEnabled = enabled;
}

Vector2f GUIAlignToDevicePixel(const Vector2f& point, Vector2f* outPixel)
{
    // With a screen 100 wide, clip x 0.01 is at 50.5; adding 0.48 gives 50.98, so the pixel is 50.
    // At 50.6 it would be 51. Adding a full half would send 50.5 up, and small errors in the
    // matrices could then make it jump.
    constexpr float kAlmostHalf = 0.48F; // what lies between two pixels goes down
    Vector2f pixel = point, aligned = point;
    if (s_ScreenSize.x > 0 && s_ScreenSize.y > 0)
    {
        const Vector3f clip = s_GUIToClip.MultiplyPoint3(Vector3f(point.x, point.y, 0));
        pixel.x = std::floor(s_ScreenSize.x * (clip.x + 1) / 2 + kAlmostHalf);
        pixel.y = std::floor(s_ScreenSize.y * (clip.y + 1) / 2 + kAlmostHalf);
        // The way back uses the depth that the point got on the way there, so that it returns to
        // the plane it came from.
        const Vector3f place = s_ClipToGUI.MultiplyPoint3(
            Vector3f(2 * pixel.x / s_ScreenSize.x - 1, 2 * pixel.y / s_ScreenSize.y - 1, clip.z));
        // Slanted edges cannot follow the rows of pixels, so the point stays, though the pixel is
        // still worked out for `outPixel`.
        aligned = IsSlanted(s_GUIToClip) ? point : Vector2f(place.x, place.y);
    }
    // Without a screen size this is the point itself, not rounded.
    if (outPixel)
        *outPixel = pixel;
    return aligned;
}

Rectf GUIMoveRectToDevicePixel(const Rectf& rect)
{
    const Vector2f origin = GUIAlignToDevicePixel(rect.GetPosition());
    // Measured from the aligned origin, not from the old one. At one pixel a unit, a width of 10.3
    // gives 10 both at 0.4 (0 to 10) and at 0.6 (1 to 11).
    const Vector2f end = GUIAlignToDevicePixel(origin + rect.GetSize());
    return Rectf(origin.x, origin.y, end.x - origin.x, end.y - origin.y);
}

Rectf GUIAlignRectToDevicePixel(const Rectf& rect)
{
    // Clip space is 2 wide, hence the half. If a unit is 0.01 long there and the screen is 200
    // wide, it covers one pixel, and a width of 2 counts as a line.
    const auto isLine = [](float size, int axis)
    {
        constexpr float kThickest = 3; // pixels
        const Vector3f unit = s_GUIToClip.GetAxis(axis);
        return std::abs(size) * std::hypot(unit.x * s_ScreenSize.x, unit.y * s_ScreenSize.y) / 2 < kThickest;
    };
    Rectf aligned = GUIMoveRectToDevicePixel(rect);
    const Vector2f end = GUIAlignToDevicePixel(Vector2f(rect.GetRight(), rect.GetBottom()));
    if (!isLine(rect.width, 0))
        aligned.width = end.x - aligned.x;
    if (!isLine(rect.height, 1))
        aligned.height = end.y - aligned.y;
    return aligned;
}

// --- Shader properties ---

static void SetGUITextureProperties(ShaderPropertySheet& properties, const GUITexture& gui)
{
    static const FastPropertyName s_MainTex("_MainTex"), s_ManualTex2SRGB("_ManualTex2SRGB");
    const RenderSurfaceBase* screen = gui.checkTargetSRGB ? GetGfxDevice()->GetBackBufferColorSurface() : nullptr;
    const bool isConvertedByScreen = screen && IsSRGBFormat(screen->format);
    // The shader converts only in linear projects, and not when the back buffer does it already,
    // or the colours would be converted twice. The back buffer is looked at only if the GUI
    // texture asks for that.
    const bool converts = s_ManualTex2SRGBEnabled && GetActiveColorSpace() == kLinearColorSpace && !isConvertedByScreen;
    properties.SetFloat(s_ManualTex2SRGB, converts);
    properties.SetTextureAndScaleOffset(s_MainTex, gui.texture, Vector2f(1, 1), Vector2f(0, 0));
}

static void SetGUIRoundedRectProperties(ShaderPropertySheet& properties, const GUITexture& gui)
{
    static const FastPropertyName s_Rect("_Rect"), s_CornerRadiuses("_CornerRadiuses"), s_BorderWidths("_BorderWidths"),
        s_BorderColors("_BorderColors"), s_SmoothCorners("_SmoothCorners");
    const auto limit = [](const Vector4f& values, const Vector4f& largest)
    {
        // Written so that NaN becomes 0 too, as it fails the comparison.
        const auto limitOne = [](float value, float most) { return value >= 0 ? std::min(value, most) : 0; };
        return Vector4f(limitOne(values.x, largest.x), limitOne(values.y, largest.y), limitOne(values.z, largest.z),
                        limitOne(values.w, largest.w));
    };
    const Rectf rect = GUIAlignRectToDevicePixel(gui.rect);
    // No corner may reach past the middle of the shorter side: in 40 by 20 pixels, a radius of 16
    // becomes 10.
    const float w = rect.width, h = rect.height, half = std::min(w, h) / 2;
    properties.SetVector(s_Rect, Vector4f(rect.x, rect.y, std::max(w, 0.0F), std::max(h, 0.0F)));
    const Vector4f radii = limit(gui.cornerRadii, Vector4f(half, half, half, half));
    properties.SetVector(s_CornerRadiuses, radii);
    properties.SetFloat(s_SmoothCorners, gui.smoothCorners);
    if (gui.borderWidths == Vector4f(0, 0, 0, 0))
    {
        // Borders as wide as the rectangle leave no hole in it. The border colours are not set in
        // this case.
        properties.SetVector(s_BorderWidths, Vector4f(w, h, w, h));
        return;
    }
    // The order is left, top, right, bottom. With a width of 40 and a radius of 10, a left border
    // of 50 becomes 30.
    properties.SetVector(s_BorderWidths,
                         limit(gui.borderWidths, Vector4f(w - radii.x, h - radii.y, w - radii.z, h - radii.w)));
    Vector4f colors[4];
    for (int i = 0; i < 4; ++i)
    {
        const ColorRGBAf color(gui.borderColors[i]);
        colors[i] = Vector4f(color.r, color.g, color.b, color.a);
    }
    properties.SetArray(s_BorderColors, kShaderPropVector, colors, 4);
}

// --- Geometry ---

namespace
{
struct Vertex
{
    Vector3f position;
    ColorRGBA32 color;
    Vector2f texCoord;
};
// The buffer is filled with these as they lie in memory, so they need the channels of `s_Format`
// in the same order, without gaps: 12 + 4 + 8 bytes.
static_assert(sizeof(Vertex) == 24);

/// Where a column or a row of the rectangle begins, on the screen and in the texture.
struct Edge
{
    float position;
    float texCoord;
};
} // namespace

static ColorRGBA32 GetVertexColor(ColorRGBA32 color)
{
    // The counterpart of `_ManualTex2SRGB`: while that switch is on, the colour goes to the shader
    // unchanged.
    if (s_ManualTex2SRGBEnabled || GetActiveColorSpace() != kLinearColorSpace)
        return color;
    return ColorRGBA32(GammaToLinearSpace(ColorRGBAf(color)));
}

/// Two edges make one column, four make three. Returns false when there is no room.
static bool WriteVertices(DynamicVBO& vbo, const Edge (&columns)[4], const Edge (&rows)[4], uint32_t edgeCount,
                          ColorRGBA32 color)
{
    // Two edges need 4 vertices and 6 indices, four need 16 and 54. The loops below have to write
    // exactly as many.
    const uint32_t vertexCount = edgeCount * edgeCount, indexCount = (edgeCount - 1) * (edgeCount - 1) * 6;
    DynamicVBO::Chunk chunk;
    if (!vbo.GetChunk(sizeof(Vertex), vertexCount, sizeof(uint16_t), indexCount, kPrimitiveTriangles, chunk))
        return false;
    auto* vertex = static_cast<Vertex*>(chunk.vertices);
    auto* index = static_cast<uint16_t*>(chunk.indices);
    for (uint32_t row = 0; row < edgeCount; ++row)
        for (uint32_t column = 0; column < edgeCount; ++column)
        {
            *vertex++ = {Vector3f(columns[column].position, rows[row].position, 0), color,
                         Vector2f(columns[column].texCoord, rows[row].texCoord)};
            // The last row and the last column only close the cells before them and begin none.
            if (row + 1 == edgeCount || column + 1 == edgeCount)
                continue;
            // With four edges, row 1 and column 1 give 5 and 9, so the triangles are 5, 9, 6 and
            // 6, 9, 10.
            const uint32_t first = row * edgeCount + column, next = first + edgeCount;
            for (const uint32_t corner : {first, next, first + 1, first + 1, next, next + 1})
                *index++ = uint16_t(corner);
        }
    vbo.ReleaseChunk(vertexCount, indexCount);
    return true;
}

/// Borders that are larger than their rectangle become smaller together, so that nothing sticks out of it.
static float GetBorderScale(int32_t first, int32_t second, float size)
{
    // Borders of 30 and 50 in a width of 40 give 0.5, so they become 15 and 25. Adding them as
    // floats keeps large ones from overflowing.
    const float borders = float(first) + float(second);
    return size >= 0 && borders > size ? size / borders : 1;
}

static bool WriteGeometry(DynamicVBO& vbo, const GUITexture& gui)
{
    const Texture& texture = *gui.texture;
    const Rectf rect = GUIAlignRectToDevicePixel(gui.rect);
    const float left = rect.x, right = rect.GetRight(), top = rect.y, bottom = rect.GetBottom();
    const float texelX = texture.GetTexelSizeX(), texelY = texture.GetTexelSizeY();
    const float scaleX = float(texture.GetDataWidth()) * texelX, scaleY = float(texture.GetDataHeight()) * texelY;
    const Edge firstColumn = {left, gui.sourceRect.x * scaleX},
               lastColumn = {right, gui.sourceRect.GetRight() * scaleX};
    // Positions grow downwards in the GUI but texture rows grow upwards, so the first row is the
    // bottom one.
    const Edge firstRow = {bottom, gui.sourceRect.y * scaleY}, lastRow = {top, gui.sourceRect.GetBottom() * scaleY};
    const ColorRGBA32 color = GetVertexColor(gui.color);

    const auto& borders = gui.borders;
    if ((borders.left | borders.right | borders.top | borders.bottom) == 0)
        return WriteVertices(vbo, {firstColumn, lastColumn}, {firstRow, lastRow}, 2, color);
    const float x = GetBorderScale(borders.left, borders.right, rect.width);
    const float y = GetBorderScale(borders.top, borders.bottom, rect.height);
    // The inner edges lie on whole pixels too. The first point is the lower left one, the second
    // the upper right one.
    const Vector2f inner1 = GUIAlignToDevicePixel(Vector2f(left + borders.left * x, bottom - borders.bottom * y));
    const Vector2f inner2 = GUIAlignToDevicePixel(Vector2f(right - borders.right * x, top + borders.top * y));
    // Only positions are scaled: a border that had to shrink still shows its whole part of the
    // texture, squeezed.
    return WriteVertices(vbo,
                         {firstColumn,
                          {inner1.x, firstColumn.texCoord + borders.left * texelX},
                          {inner2.x, lastColumn.texCoord - borders.right * texelX},
                          lastColumn},
                         {firstRow,
                          {inner1.y, firstRow.texCoord + borders.bottom * texelY},
                          {inner2.y, lastRow.texCoord - borders.top * texelY},
                          lastRow},
                         4, color);
}

void DrawGUITexture(const GUITexture& gui)
{
    // `WriteGeometry` reads the texture's size, so this has to come first.
    if (!gui.texture)
    {
        LogError("DrawGUITexture: texture is null");
        return;
    }
    Material* material = gui.material ? gui.material : GetBlitMaterial(kBlitMaterialGUITexture);
    if (!material)
        return;
    const int32_t passCount = material->GetPassCount();
    if (gui.pass >= passCount)
    {
        LogError("Invalid pass number (%d) for Graphics.DrawTexture. Material=%s, npasses=%d", gui.pass,
                 material->GetName(), passCount);
        return;
    }
    if (const Shader* const shader = material->GetShader(); shader && !shader->GetTextureStacks().GetStacks().empty())
    {
        LogError("DrawGUITexture is not allowed to be called with a material (%s) using Virtual Texturing!",
                 material->GetName());
        return;
    }
    GfxDevice& device = *GetGfxDevice();
    DynamicVBO& vbo = device.GetDynamicVBO();
    if (!WriteGeometry(vbo, gui))
        return;

    ShaderPropertySheet properties(kMemTempAlloc);
    SetGUITextureProperties(properties, gui);
    SetGUIRoundedRectProperties(properties, gui);
    // Of three passes, -1 draws 0, 1 and 2, while 1 draws only that one.
    for (int32_t pass = std::max(gui.pass, 0); pass < (gui.pass < 0 ? passCount : gui.pass + 1); ++pass)
    {
        const uint32_t channels = material->SetPass(pass);
        // A pass that cannot be set is left out, and the others are still drawn.
        if (channels == Material::kCannotBeSet)
            continue;
        device.SetShaderPropertiesCopied(properties);
        const DeviceSample sample(device, s_Draw);
        bool usesDefaultStream;
        // The pass says which channels it reads, so the declaration can differ between passes
        // though the vertices are the same.
        VertexDeclaration* declaration = s_Format->GetVertexDeclaration(device, channels, usesDefaultStream);
        vbo.DrawChunk(declaration, usesDefaultStream);
    }
}
