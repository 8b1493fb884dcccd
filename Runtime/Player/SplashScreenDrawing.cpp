/*
 * Draws a SplashScreenState as it looks at a given moment: first the background, a quad with an
 * image or a plain color, then the logos, which are sprites. Opacity and zoom are worked out from
 * the times in the state and the moment, not counted from frame to frame, so a slow frame changes
 * nothing but the smoothness. The state itself is changed where a background image cannot be
 * loaded.
 */
#include "Runtime/Player/SplashScreenDrawing.h"

#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Sprites/Sprite.h"

#include <algorithm>
#include <array>

namespace
{
constexpr float kZoomSpeed = 0.05F;

FastPropertyName s_MainTex("_MainTex");
FastPropertyName s_Color("_Color");

const SplashScreenSettings& GetSettings()
{
    return GetPlayerSettings().splashScreen;
}

/// The centre stays.
Rectf ScaleRect(const Rectf& rect, float x, float y)
{
    // Half of the lost width goes to each side: a width of 100 at x = 0, scaled by 0.5, becomes 50
    // at x = 25.
    return {rect.x + rect.width * (1 - x) / 2, rect.y + rect.height * (1 - y) / 2, rect.width * x, rect.height * y};
}

// --- The background ---

Texture2D* LoadImage(PPtr<Texture2D>& image)
{
    // An image that cannot be loaded is cleared from the state. GetSplashScreenBackgroundUVs looks
    // for that, so it has to run after the texture is chosen; otherwise a missing portrait image
    // would still give its region.
    Texture2D* texture = image;
    if (!texture)
        image = {};
    return texture;
}

/// Returns null when the project has no image for such a screen.
Texture2D* GetSplashScreenBackgroundTexture(SplashScreenState& state, const Rectf& screen)
{
    Texture2D* landscape = LoadImage(state.m_BackgroundLandscape);
    const bool isPortrait = screen.height > screen.width;
    // A portrait image counts just as a companion to a landscape one; alone it is not used.
    Texture2D* portrait = landscape && isPortrait ? LoadImage(state.m_BackgroundPortrait) : nullptr;
    return portrait ? portrait : landscape;
}

/// The part of the image that covers the screen.
Rectf GetSplashScreenBackgroundUVs(const SplashScreenState& state, const Rectf& screen)
{
    const SplashScreenSettings& settings = GetSettings();
    const bool isPortrait = screen.height > screen.width && !state.m_BackgroundPortrait.IsNull();
    const Rectf& uv = isPortrait ? settings.GetBackgroundPortraitUvs() : settings.GetBackgroundLandscapeUvs();
    // The width of the image when it is as high as the screen. For a screen of 1000 x 1000 and an
    // aspect of 2 it is 2000, so half the width is shown. Where the screen is wider than the
    // image, height is cut instead.
    const float imageWidth =
        screen.height * (isPortrait ? settings.GetBackgroundPortraitAspect() : settings.GetBackgroundLandscapeAspect());
    return screen.width > imageWidth ? ScaleRect(uv, 1, imageWidth / screen.width)
                                     : ScaleRect(uv, screen.width / imageWidth, 1);
}

float GetBackgroundOpacity(const SplashScreenState& state, double now)
{
    if (state.m_Stage != kSplashScreenFadingOut)
        return 1;
    const float x = std::clamp(float(now - state.m_PhaseStart) / kSplashScreenFadeDuration, 0.0F, 1.0F);
    // Starts and ends gently: after a quarter of the time the opacity is still about 0.84, halfway
    // it is 0.5.
    return 1 - x * x * (3 - 2 * x);
}

/// The share of the image that is still to be seen.
float GetBackgroundZoom(const SplashScreenState& state, double now)
{
    // A game that was held up must not zoom through the image to its other side.
    const float left = std::max(state.m_TotalDuration - float(now - state.m_BeginTime), -kSplashScreenFadeDuration);
    const float speed = state.m_BackgroundZoom * kZoomSpeed;
    // With a total of 4 seconds and a zoom of 0.2, speed is 0.01: the share goes from 1 to 1 /
    // 1.04, about 0.96, and a little lower in the fade. A zoom of 0 gives 1 throughout.
    return (left * speed + 1) / (state.m_TotalDuration * speed + 1);
}

void DrawBackgroundQuad(GfxDevice& device, Material& material, const Rectf& rect, const ColorRGBAf& color,
                        const Rectf& uv)
{
    const uint32_t channels = material.SetPass(0);
    if (channels == Material::kCannotBeSet)
        return;
    const auto getCorners = [](const Rectf& r) -> std::array<Vector3f, 4> {
        return {{{r.x, r.y, 0}, {r.x, r.GetBottom(), 0}, {r.GetRight(), r.GetBottom(), 0}, {r.GetRight(), r.y, 0}}};
    };
    device.ImmediateBegin(kPrimitiveQuads, channels);
    device.ImmediateColor(color.r / 2, color.g / 2, color.b / 2, color.a / 2); // the shader doubles it
    device.ImmediateVertices(getCorners(rect).data(), getCorners(uv).data(), nullptr, 4);
    device.ImmediateEnd();
}

// --- The logos ---

/// A logo's place, and the time that it is there.
struct LogoPlace
{
    double start;
    double end;
    Rectf area;
    float scale = 1; ///< of the area
    float zoom = 0;
    bool isAtBottom = false;

    float GetOpacity(double now) const
    {
        constexpr float kFadeDuration = 0.8F;
        // Fades for 0.8 seconds at both ends, so the shortest logo of 2 seconds is fully seen for
        // 0.4. Before start and after end it is 0.
        return std::clamp(float(std::min(end - now, now - start)) / kFadeDuration, 0.0F, 1.0F);
    }
    Rectf GetBox(double now) const
    {
        // Grows up to scale, which it reaches at the end. With scale 0.8, zoom 0.6 and 5 seconds
        // left, it is 0.8 / 1.15, about 0.7.
        const float size = scale / (float(end - now) * zoom * kZoomSpeed + 1);
        Rectf box = ScaleRect(area, size, size);
        if (isAtBottom)
            box.y = area.y;
        return box;
    }
};

void DrawLogo(GfxDevice& device, Material& material, Sprite* logo, const LogoPlace& place, const Rectf& screen,
              double now)
{
    const float opacity = place.GetOpacity(now);
    if (!logo || opacity == 0 || !logo->RefreshRenderData(Sprite::kUploadBuffers))
        return;
    const DrawMeshData mesh = logo->GetRenderData().GetDrawData();
    if (mesh.streamCount == 0 || !mesh.indexBuffer || mesh.geometry->subMeshes.empty())
        return;

    // The view is chosen so that the sprite, in its own units, fills the box as far as its shape lets it.
    const Rectf box = place.GetBox(now);
    const AABB bounds = logo->GetBounds();
    // Extents are half sizes, hence the 2. The larger ratio keeps the whole sprite inside: 4 by 2
    // units in a box of 400 by 400 pixels give 0.01, so it is drawn 400 by 200.
    const float unitsPerPixel = 2 * std::max(bounds.m_Extent.x / box.width, bounds.m_Extent.y / box.height);
    const Rectf view(bounds.m_Center.x - (box.x + box.width / 2) * unitsPerPixel,
                     bounds.m_Center.y - (box.y + box.height / 2) * unitsPerPixel, screen.width * unitsPerPixel,
                     screen.height * unitsPerPixel);
    LoadPixelOrthoMatrix(view, device, true);

    // Both logos share the material, so texture and color are set anew before each SetPass.
    material.SetTexture(s_MainTex, logo->GetRenderData().texture);
    material.SetColor(s_Color, ColorRGBAf(1, 1, 1, opacity));
    const uint32_t channels = material.SetPass(0);
    if (channels == Material::kCannotBeSet)
        return;
    const DrawBuffersRange range = PrepareSubMeshDraw(device, mesh, 0);
    DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
}
} // namespace

ColorRGBAf GetSplashScreenBackgroundColor(const Texture2D* image)
{
    constexpr int32_t kLightLogos = 1;
    constexpr float kEnough = 0.5F; // light logos get no background that is brighter, dark ones none that is darker
    VRDeviceInterface* headset = GetVRDeviceInterface();
    // An image keeps its own colors, except on an active headset, where the color below tints it.
    if (image && !(headset && headset->IsDeviceActive()))
        return ColorRGBAf::kWhite;

    const SplashScreenSettings& settings = GetSettings();
    const auto& [r, g, b, a] = settings.m_SplashScreenBackgroundColor;
    const bool isDarkened = settings.m_SplashScreenLogoStyle == kLightLogos;
    const float distance = isDarkened ? std::max({r, g, b}) : 1 - std::min({r, g, b});
    // Brings the strongest channel to 0.5 at full opacity: for light logos, 0.8 gives a share of
    // 0.375, and 0.8 * 0.625 = 0.5. The comparison also keeps a distance of 0 out of the division.
    const float share = distance > kEnough ? (1 - kEnough / distance) * settings.GetOverlayOpacity() : 0;
    const auto mix = [&](float channel) { return channel * (1 - share) + (isDarkened ? 0 : share); };
    return {mix(r), mix(g), mix(b), 1};
}

void ClearSplashScreen(GfxDevice& device)
{
    device.Clear(kGfxClearAll, GammaToActiveColorSpace(GetSettings().m_SplashScreenBackgroundColor), 1, 0);
}

void DrawSplashScreenBackground(GfxDevice& device, SplashScreenState& state, const Rectf& screen, double now)
{
    Material* material = state.m_BackgroundMaterial;
    if (!material)
        return;
    const Texture2D* image = GetSplashScreenBackgroundTexture(state, screen);
    ColorRGBAf color = GammaToActiveColorSpace(GetSplashScreenBackgroundColor(image));
    color.a *= GetBackgroundOpacity(state, now);
    const float zoom = GetBackgroundZoom(state, now);
    // White leaves just the color where there is no image.
    material->SetTexture(s_MainTex, image ? image : GetBuiltinWhiteTexture());
    DrawBackgroundQuad(device, *material, screen, color,
                       image ? ScaleRect(GetSplashScreenBackgroundUVs(state, screen), zoom, zoom) : Rectf(0, 0, 1, 1));
}

void DrawSplashScreenForeground(GfxDevice& device, const SplashScreenState& state, const Rectf& screen, double now)
{
    Material* material = state.m_ForegroundMaterial;
    if (!material)
        return;
    const float shortSide = std::min(screen.width, screen.height);
    // Leaves out half of what the longer side has more: 1920 x 1080 gives 1500 x 1080 at x = 210.
    const Rectf area((screen.width - shortSide) / 4, (screen.height - shortSide) / 4, (screen.width + shortSide) / 2,
                     (screen.height + shortSide) / 2);
    const float engineLogoHeight = 0.32F * shortSide;
    const auto getEngineLogoArea = [&](float height) -> Rectf {
        return {area.x, area.y + height * area.height - engineLogoHeight / 2, area.width, engineLogoHeight};
    };

    LogoPlace place = {.start = state.m_PhaseStart,
                       .end = state.m_PhaseStart + state.m_PhaseDuration,
                       .area = area,
                       .scale = 0.8F,
                       .zoom = state.m_LogoZoom};
    if (state.m_EngineLogoFooter)
    {
        // On a screen of 1920 x 1080 this starts at 540, clear of the engine logo, which ends at
        // about 470.
        place.area = {area.x, screen.height / 2, area.width, screen.height / 2};
        place.isAtBottom = true;
    }
    else if (GetSettings().GetShowSplashLogo() && state.m_CurrentLogo == state.m_EngineLogo)
    {
        place.area = getEngineLogoArea(0.5F);
        place.scale = 1;
    }
    DrawLogo(device, *material, state.m_CurrentLogo, place, screen, now);
    // Timed by the whole sequence, so it stays while the others change; it does not zoom.
    if (state.m_EngineLogoFooter)
        DrawLogo(device, *material, state.m_EngineLogo,
                 {.start = state.m_BeginTime,
                  .end = state.m_BeginTime + state.m_TotalDuration,
                  .area = getEngineLogoArea(0.275F)},
                 screen, now);
}
