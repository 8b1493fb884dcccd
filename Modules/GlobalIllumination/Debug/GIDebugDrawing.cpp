/*
 * Draws what the GI debug views show: a wire box around an object in the world, and a GI texture
 * in a corner of the screen, with a terrain's triangles on top. The functions that set a pass make
 * their material on first use, fill in its properties and return the vertex channels to draw with.
 * If there is no shader they return kCannotBeSet, and that part of the drawing is left out.
 */
#include "Modules/GlobalIllumination/Debug/GIDebugDrawing.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

static constexpr ColorRGBAf kBoxColor(0.2F, 0.43529412F, 0.95686275F, 0.37254903F);
static constexpr ColorRGBAf kTriangleColor(0.98039216F, 0.98039216F, 0, 0.37254903F);
static constexpr ColorRGBAf kBorderColor(1, 1, 1, 1);
static constexpr ColorRGBAf kUnscaledBorderColor(0.94901961F, 0.72156864F, 0.26666668F, 1);

// --- Shaders ---

/// Makes it when it is first needed. Returns null when the game lacks the shader.
static Material* GetMaterial(const char* shader, PPtr<Material>& material)
{
    // The pointer is kept by instance ID, so a material that was destroyed in the meantime is
    // noticed and made again.
    if (!Object::FindLoaded(material.GetInstanceID()))
        if (Shader* found = FindBuiltinShaderOrLog(shader))
            material = Material::CreateMaterial(*found, kHiddenAndNeverSaved);
    return material;
}

/// The channels that the pass reads; kCannotBeSet without a shader.
static uint32_t SetColorPass(const ColorRGBAf& color)
{
    static const FastPropertyName s_Color("_Color");
    static PPtr<Material> s_Material;
    Material* const material = GetMaterial("Unlit/Color", s_Material);
    if (!material)
        return Material::kCannotBeSet;
    material->SetColor(s_Color, color);
    return material->SetPass(0);
}

// Relies on the order of the enumeration: kGITextureBakedAlbedo and all types after it count as
// static, and so would a new one at the end.
static bool IsStaticUV(GITextureType type)
{
    return type == kGITextureBaked || type == kGITextureBakedDirectionality || type >= kGITextureBakedAlbedo;
}

// Sets the same place for static and dynamic lightmaps, so the caller has to pick the one that
// suits the texture's type.
static void SetLightmapPlace(const Vector4f& scaleOffset)
{
    BuiltinShaderParams& constants = GetGfxDevice()->GetBuiltinParams();
    constants.SetVector(kShaderVecLightmapST, scaleOffset);
    constants.SetVector(kShaderVecDynamicLightmapST, scaleOffset);
}

static uint32_t SetTexturePass(const Texture2D& texture, GITextureType type)
{
    static const FastPropertyName s_MainTex("_MainTex"), s_StaticUV1("_StaticUV1"), s_DecodeHDR("_Decode_HDR"),
        s_ConvertToLinearSpace("_ConvertToLinearSpace"), s_Exposure("_Exposure");
    static PPtr<Material> s_Material;
    Material* const material = GetMaterial("Hidden/GIDebug/TextureUV", s_Material);
    if (!material)
        return Material::kCannotBeSet;
    const bool isLight = type == kGITextureEmissive || type == kGITextureIrradiance;
    Vector4f decodeValues(-1, 1, 0, 0); // shows the values as they are
    // Baked lightmaps are decoded as the scene's lightmap settings say. Irradiance needs a value
    // of its own only if its format isn't RGB9e5.
    if (type == kGITextureBaked)
        decodeValues = GetLightmapSettingsData()->decodeValues;
    else if (type == kGITextureIrradiance && !IsIrradianceFormatRGB9e5())
        decodeValues.x = 5;
    // Scale 1 and offset 0 show the whole texture. This must be set each time, since
    // DrawTerrainGIUVs leaves a terrain's place in the device's parameters.
    SetLightmapPlace({1, 1, 0, 0});
    material->SetTexture(s_MainTex, &texture);
    material->SetFloat(s_StaticUV1, IsStaticUV(type));
    material->SetVector(s_DecodeHDR, decodeValues);
    // Only emissive and irradiance are converted, and only if the game works in gamma space.
    material->SetFloat(s_ConvertToLinearSpace, isLight && GetActiveColorSpace() == kGammaColorSpace);
    material->SetFloat(s_Exposure, 0);
    return material->SetPass(0);
}

// --- In the world ---

static bool GetWorldBounds(Object& object, AABB& bounds)
{
    if (auto* renderer = dynamic_object_cast<MeshRenderer>(&object))
    {
        bounds = renderer->GetWorldAABB();
        return true;
    }
    // The terrain type is looked up by name, and the module may be absent; then a terrain has no
    // bounds here. The types must be equal, so a derived type doesn't count.
    const NativeTypeRecord* const terrainType = TypeRegistry::FindTypeByName("Terrain");
    const TerrainModuleInterface* const terrains = GetTerrainModuleInterface();
    if (!terrains || &object.GetType() != terrainType)
        return false;
    bounds = terrains->GetBounds(object);
    // The module's bounds are relative to the terrain's position. Its rotation and scale are not
    // applied.
    bounds.m_Center += static_cast<Component&>(object).GetTransform().GetPosition();
    return true;
}

void DrawGIDebugWireBox(Object& object)
{
    // An extent of 10 becomes 10.1.
    constexpr float kSize = 1.01F; // so that it doesn't lie in the surfaces
    AABB bounds;
    const uint32_t channels = SetColorPass(kBoxColor);
    if (channels == Material::kCannotBeSet || !GetWorldBounds(object, bounds))
        return;
    GfxDevice& device = *GetGfxDevice();
    const SavedDeviceMatrices saved(device);
    // The corners are computed in world space already.
    device.SetWorldMatrix(Matrix4x4f::identity);
    const Vector3f min = bounds.GetCenter() - bounds.GetExtent() * kSize;
    const Vector3f max = bounds.GetCenter() + bounds.GetExtent() * kSize;
    device.ImmediateBegin(kPrimitiveLines, channels);
    for (int axis = 0; axis < 3; ++axis) // four edges along each
        for (int corner = 0; corner < 4; ++corner)
        {
            // Both ends start at `min` and differ only along `axis`. The two bits of `corner` move
            // both of them to `max` along the other two axes. For axis 0 and corner 1 the edge
            // runs from (min.x, max.y, min.z) to (max.x, max.y, min.z). This makes 3 * 4 = 12
            // edges.
            Vector3f ends[] = {min, min};
            ends[1][axis] = max[axis];
            for (Vector3f& end : ends)
            {
                if (corner & 1)
                    end[(axis + 1) % 3] = max[(axis + 1) % 3];
                if (corner & 2)
                    end[(axis + 2) % 3] = max[(axis + 2) % 3];
                device.ImmediateVertex(end.x, end.y, end.z);
            }
        }
    device.ImmediateEnd();
}

// --- On the screen ---

static void DrawQuad(GfxDevice& device, const RectInt& place, uint32_t channels)
{
    // The quad fills the viewport, so the viewport alone decides where it appears. It stays set
    // afterwards; the caller has to restore it.
    device.SetViewport(place);
    if (channels != Material::kCannotBeSet && FillScreenQuad(device, false, Rectf(0, 0, 1, 1)))
        DrawScreenQuad(device, channels);
}

/// The size in which a texture is shown: as large as the scale allows, with the texture's own proportions.
static std::pair<int32_t, int32_t> GetShownSize(const Texture2D& texture, float scale)
{
    constexpr float kMargin = 10, kRounding = 0.5F;
    const int32_t width = texture.GetDataWidth(), height = texture.GetDataHeight();
    // Without a positive scale the texture is shown texel by pixel, even if it is larger than the
    // screen.
    if (scale <= 0)
        return {width, height};
    const ScreenManager& screen = GetScreenManager();
    // Of 1080 pixels at scale 0.5 this leaves (1080 - 10 + 0.5) * 0.5 = 535.
    const auto getMost = [=](int32_t size) { return int32_t((float(size) - kMargin + kRounding) * scale); };
    const float aspect = float(height) / float(width);
    // The height is limited by the screen's height and by what its width allows. On a screen of
    // 1920 by 1080 at scale 0.5, a texture of 512 by 256 could be 955 wide, thus 477 high. That is
    // less than 535, so it is shown as 954 by 477.
    const int32_t shownHeight =
        std::min(getMost(screen.GetHeight()), int32_t(float(getMost(screen.GetWidth())) * aspect));
    return {int32_t(float(shownHeight) / aspect), shownHeight};
}

// Draws the terrain's triangles at their places in the lightmap. It uses the viewport that the
// texture's quad has set, so it must come right after that quad to lie on it. The caller makes
// sure that the terrain module exists.
static void DrawTerrainGIUVs(const Object& terrain, GITextureType type)
{
    static const FastPropertyName s_Color("_Color"), s_StaticUV1("_StaticUV1");
    static PPtr<Material> s_Material;
    TerrainMetaPass ground;
    DrawMeshData mesh;
    const TerrainModuleInterface* const terrains = GetTerrainModuleInterface();
    Material* const material = GetMaterial("Hidden/GIDebug/UV1sAsPositions", s_Material);
    if (!material || !terrains->GetMetaPass(terrain, ground) || !ground.mesh->GetDrawData(mesh))
        return;
    // Null if the scene mapping doesn't know the terrain. The place in the static lightmap is used
    // then, as it is for static types.
    const EnlightenRendererInformation* const information =
        GetLightmapSettings().GetEnlightenSceneMapping().FindRendererInformation(terrain.GetInstanceID());
    SetLightmapPlace(!IsStaticUV(type) && information ? information->dynamicLightmapSTInSystem
                                                      : ground.lightmapScaleOffset);
    material->SetColor(s_Color, kTriangleColor);
    material->SetFloat(s_StaticUV1, IsStaticUV(type));
    const uint32_t channels = material->SetPass(0);
    if (channels == Material::kCannotBeSet)
        return;
    GfxDevice& device = *GetGfxDevice();
    device.SetWireframe(true);
    const DrawBuffersRange range = PrepareSubMeshDraw(device, mesh, 0);
    DrawVertexBuffers(device, mesh, channels).Draw(&range, 1);
    // Wireframe is a state of the device and would affect whatever is drawn next.
    device.SetWireframe(false);
}

void DrawGIDebugTexture(Texture2D& texture, const Object& object, GITextureType type, float scale)
{
    constexpr int32_t kPlace = 5;
    GfxDevice& device = *GetGfxDevice();
    // Each quad changes the viewport, so it is remembered here and put back after the last
    // drawing.
    const RectInt viewport = device.GetViewport();
    const SavedDeviceMatrices saved(device);
    LoadFullScreenOrthoMatrix(device, -1, 1);
    device.SetWorldMatrix(Matrix4x4f::identity);
    const auto [width, height] = GetShownSize(texture, scale);
    // The border is a filled quad that is one pixel larger on each side. The texture is drawn over
    // it, which leaves only its edge visible; the order matters. Its colour tells whether the
    // texture is scaled.
    DrawQuad(device, {kPlace - 1, kPlace - 1, width + 2, height + 2},
             SetColorPass(scale > 0 ? kBorderColor : kUnscaledBorderColor));
    DrawQuad(device, {kPlace, kPlace, width, height}, SetTexturePass(texture, type));
    // The triangles are drawn only over a scaled texture, and only for terrains.
    if (scale > 0 && &object.GetType() == TypeRegistry::FindTypeByName("Terrain") && GetTerrainModuleInterface())
        DrawTerrainGIUVs(object, type);
    device.SetViewport(viewport);
}
