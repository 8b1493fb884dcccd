#pragma once

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

class Material;
class Matrix4x4f;
class Texture;

/// A texture in a rectangle of a GUI:
///
///     DrawGUITexture({.rect = Rectf(10, 10, 64, 64), .texture = icon, .color = ColorRGBA32(128, 128, 128, 128)});
///
/// With borders, its corners keep their size in pixels, and all else is stretched between them.
struct GUITexture
{
    Rectf rect; ///< in the GUI's own coordinates
    const Texture* texture;
    Rectf sourceRect = {0.0F, 0.0F, 1.0F, 1.0F}; ///< of the texture, from (0, 0) to (1, 1)
    struct
    {
        int32_t left, right, top, bottom;
    } borders = {0, 0, 0, 0};
    ColorRGBA32 color;            ///< 128 leaves the texture as it is, with the GUI's own material
    Material* material = nullptr; ///< null: the GUI's own
    int32_t pass = -1;            ///< -1: all of them

    // These are for materials that cut a frame out of the rectangle. They count from the left, or from the upper left
    // corner, clockwise.
    Vector4f borderWidths = {0.0F, 0.0F, 0.0F, 0.0F}; ///< all 0: nothing is cut out
    ColorRGBA32 borderColors[4] = {{0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}};
    Vector4f cornerRadii = {0.0F, 0.0F, 0.0F, 0.0F};
    bool smoothCorners = true;

    bool checkTargetSRGB = false; ///< leaves the colours to the screen where it converts them by itself
};

/// Draws it at once, into the present target. Main thread only, as all of the following.
void DrawGUITexture(const GUITexture& gui);

// The GUI says these things while it draws. With a size, its edges lie on whole pixels of the screen. Without one, and
// when they are slanted, they stay where they are.

void SetGUIMatrices(const Matrix4x4f& guiToClip, const Matrix4x4f& clipToGUI);
void SetGUIScreenSize(const Vector2f& size);
/// `outPixel` gets the pixel, counted from the lower left corner.
Vector2f GUIAlignToDevicePixel(const Vector2f& point, Vector2f* outPixel = nullptr);
/// Moves each edge by itself, so that rectangles side by side still touch. Thin lines are as thin everywhere.
Rectf GUIAlignRectToDevicePixel(const Rectf& rect);
/// The same, but the size doesn't depend on the place: what is laid out inside stays as it is while it moves.
Rectf GUIMoveRectToDevicePixel(const Rectf& rect);

/// Whether the shader turns textures back into the colours of the screen, in linear projects. If not, the colours of
/// the GUI become linear instead.
bool GetManualTex2SRGBEnabled();
void SetManualTex2SRGBEnabled(bool enabled);
