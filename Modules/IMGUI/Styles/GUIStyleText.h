#pragma once

#include "Modules/IMGUI/GUIContent.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GUI/GUIStyle.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Rectf.h"

class CachedText;
class Font;

// These tell what a style makes of a text: how it is laid out, how large it is, and where its characters are. All sizes
// are in the GUI's units. Without fonts, texts have no size. Main thread only.

/// Returns the style's own font, or else the GUI's, or else the built-in one. Returns null, with a message, if there is
/// none at all.
Font* GetFontOfStyle(const GUIStyle& style);
/// Chooses the font of styles that name none. 0 is the built-in one.
void SetDefaultGUIFont(int32_t instanceID);

Rectf GetPaddedRect(const GUIStyle& style, const Rectf& rect);

/// Returns the text in a rectangle of the style, or null if it shows none. It is valid until the next text is asked
/// for.
CachedText* GetTextForDraw(const GUIStyle& style, const Rectf& rect, const GUIContent& content,
                           const ColorRGBA32& color);
CachedText* GetTextForQuery(const GUIStyle& style, const Rectf& rect, const GUIContent& content);

float GetLineHeight(const GUIStyle& style);
Vector2f GetCursorPixelPosition(const GUIStyle& style, const Rectf& rect, const GUIContent& content, int32_t index);
int32_t GetCursorStringIndex(const GUIStyle& style, const Rectf& rect, const GUIContent& content,
                             const Vector2f& point);
core::string GetSelectedRenderedText(const GUIStyle& style, const Rectf& rect, const GUIContent& content, int32_t first,
                                     int32_t second);
dynamic_array<Rectf> GetHyperlinkRects(const GUIStyle& style, const Rectf& rect, const GUIContent& content);
int32_t GetNumCharactersThatFitWithinWidth(const GUIStyle& style, const UTF16String& text, float width);

/// Returns the size that a style needs for the content. A constraint of 0 is none. Only images obey them.
Vector2f CalcSize(const GUIStyle& style, const GUIContent& content, const Vector2f& constraints = Vector2f::kZero);
float CalcHeight(const GUIStyle& style, const GUIContent& content, float width);
/// Returns the smallest width as x, and the largest as y.
Vector2f CalcMinMaxWidth(const GUIStyle& style, const GUIContent& content);

/// Returns the texture of the content's image, or null.
class Texture;
Texture* GetImage(const GUIContent& content);
Vector2f GetImageSize(const GUIContent& content);
