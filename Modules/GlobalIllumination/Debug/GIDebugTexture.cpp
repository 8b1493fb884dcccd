/*
 * Builds a picture of one system, or of a whole terrain, pixel by pixel on the CPU.
 * CreateGIDebugTexture() multiplies the size of the first system by the terrain's grid and fills
 * the new texture in one of two ways. Lightmaps are copied as one block out of the atlas, because
 * a terrain's systems already lie together there. Surfaces and input points are drawn system by
 * system, each into a tile of its own. The helpers report failure as false or a zero size, and the
 * caller then gets null.
 */
#include "Modules/GlobalIllumination/Debug/GIDebugTexture.h"

#include "Modules/GlobalIllumination/EnlightenRuntimeManager.h"
#include "Modules/GlobalIllumination/HLRTManager.h"
#include "Modules/GlobalIllumination/Systems/AtlasedSystem.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightmapSettings.h"

#include <algorithm>
#include <cmath>

using namespace Enlighten;

namespace
{
// A zero in either direction means that there is nothing to show.
struct Size
{
    int32_t width = 0, height = 0;
};

/// The textures of a system as images, which point into its data.
class SystemPictures
{
public:
    // Needs a live solver, since GetSolver() is dereferenced here; CreateGIDebugTexture() checks
    // that first. The hash is kept by reference, so an instance must not outlive it. The data is
    // looked up by the core hash, not by the system's own.
    SystemPictures(EnlightenRuntimeManager& manager, const Hash128& system)
        : m_Solver(*manager.GetSolver())
        , m_System(system)
        , m_Data(manager.GetData().FindRadiosityData(m_Solver.GetSystemCoreHash(system)))
    {
    }

    /// Returns 0 by 0 when there is nothing.
    Size GetSize(GITextureType type) const
    {
        // Both stay zero for types without a case below, so no texture is made for them.
        uint32_t width = 0, height = 0;
        if (!m_Data)
            return {};
        switch (type)
        {
        case kGITextureAlbedo:
        case kGITextureEmissive:
            // Draw() relies on this test: it reads the albedo and emissive buffers only when the
            // size isn't zero.
            if (m_Data->HasMaterialMemory())
                m_Data->GetAlbedoTextureSize(width, height);
            break;
        case kGITextureIrradiance:
        case kGITextureDirectionality:
            GetTextureSize(m_Data->systemCore, 0, width, height);
            break;
        case kGITextureInputWorkspace:
            if (const int32_t count = GetNumberOfPointsInInputWorkspace(m_Data->inputWorkspace); count > 0)
            {
                // The points are laid out row by row in a near square. 10 points give a width of 3
                // and a height of 10 / 3 + 1 = 4, which leaves two texels over. The extra row
                // takes the remainder; with 9 points it stays empty.
                width = std::max(uint32_t(std::sqrt(float(count))), 1U);
                height = uint32_t(count) / width + 1;
            }
            break;
        default:
            break;
        }
        return {int32_t(width), int32_t(height)};
    }

    /// Returns false when there is nothing.
    bool Draw(GITextureType type, const ImageReference& destination) const
    {
        const Size size = GetSize(type);
        if (size.width == 0 || size.height == 0)
            return false;
        // The last branch serves emissive, as lightmap types go to DrawLightmap() instead. The row
        // pitch follows from the format: 4 bytes a texel for RGBA8, and 8 for four half floats.
        if (type == kGITextureInputWorkspace)
            DrawPoints(destination);
        else if (type == kGITextureAlbedo)
            destination.BlitImageAt(
                0, 0, {size.width, size.height, size.width * 4, kFormatRGBA8_UNorm, m_Data->GetAlbedoTextureData()});
        else
            destination.BlitImageAt(
                0, 0,
                {size.width, size.height, size.width * 8, kFormatRGBA16_SFloat, m_Data->GetEmissiveTextureData()});
        return true;
    }

private:
    void DrawPoints(const ImageReference& destination) const
    {
        const int32_t count = GetNumberOfPointsInInputWorkspace(m_Data->inputWorkspace);
        const int32_t width = GetSize(kGITextureInputWorkspace).width;
        // The tile's height comes from the first system but the count from this one, so points
        // that need more rows are left out.
        for (int32_t i = 0; i < count && i / width < destination.GetHeight(); ++i)
        {
            float color[3];
            m_Solver.GetLitPoint(ToGeoGuid(m_System), i, color);
            uint8_t* const pixel = destination.GetRowPtr(i / width) + i % width * 4;
            // Light above 1 saturates. Adding 0.5 rounds to the nearest step: 0.5 becomes 127.5 +
            // 0.5 = 128, and 1 becomes 255.
            for (int channel = 0; channel < 3; ++channel)
                pixel[channel] = uint8_t(std::clamp(color[channel], 0.0F, 1.0F) * 255 + 0.5F);
            pixel[3] = 255;
        }
    }

    const HLRTManager& m_Solver;
    const Hash128& m_System;
    RadiosityData* const m_Data;
};

/// A system alone, or all those of a terrain.
struct Grid
{
    // A system outside any terrain keeps the 1 by 1 defaults, so it needs no case of its own
    // later.
    Grid(const EnlightenSceneMapping& mapping, const Hash128& system)
    {
        const EnlightenTerrainChunksInformation* const terrain = mapping.FindTerrainChunksOfSystem(system);
        if (!terrain)
            return;
        columns = terrain->numChunksInX;
        rows = terrain->numChunksInY;
    }

    int32_t columns = 1, rows = 1;
};
} // namespace

/// The systems of a terrain lie side by side in their atlas, and share the texels between them.
static bool DrawLightmap(const HLRTManager& solver, const EnlightenSystemInformation& place, GITextureType type,
                         const ImageReference& destination)
{
    const AtlasedSystem* const system = solver.FindSystem(place.inputSystemHash);
    Texture2D* const atlas = system
                                 ? system->atlas->Find(type == kGITextureIrradiance ? AtlasTextureSet::kIrradiance
                                                                                    : AtlasTextureSet::kDirectionality)
                                 : nullptr;
    ImageReference pixels;
    // The solver may not know the system, and its atlas may have no texture of this type.
    if (!atlas || !atlas->GetWritableImageReference(pixels, 0, 0))
        return false;
    // The destination has the size of the whole terrain, so one copy from the first system's
    // offset takes in all of them. If the clipped part is smaller, the block reaches past the
    // atlas, and nothing is drawn.
    const ImageReference part =
        pixels.ClipImage(place.atlasOffsetX, place.atlasOffsetY, destination.GetWidth(), destination.GetHeight());
    if (part.GetWidth() != destination.GetWidth() || part.GetHeight() != destination.GetHeight())
        return false;
    destination.BlitImageAt(0, 0, part);
    return true;
}

/// Draws the systems row by row, as the scene has them.
static bool DrawSystems(EnlightenRuntimeManager& manager, const EnlightenSceneMapping& mapping,
                        const EnlightenSystemInformation& first, const Grid& grid, const Size& size, GITextureType type,
                        const ImageReference& destination)
{
    for (int32_t i = 0; i < grid.columns * grid.rows; ++i)
    {
        // Stepping on from the first system works because a terrain's systems follow each other in
        // the mapping, row by row. The test against the end comes before the element is read.
        const EnlightenSystemInformation* const system = &first + i;
        // With 4 columns, system 5 goes to column 5 % 4 = 1 and row 5 / 4 = 1. One system without
        // a picture fails the whole terrain.
        if (system >= mapping.m_Systems.end() ||
            !SystemPictures(manager, system->inputSystemHash)
                 .Draw(type, destination.ClipImage(i % grid.columns * size.width, i / grid.columns * size.height,
                                                   size.width, size.height)))
            return false;
    }
    return true;
}

Texture2D* CreateGIDebugTexture(EnlightenRuntimeManager& manager, const Hash128& system, GITextureType type)
{
    const LightmapSettings* const settings = GetLightmapSettingsIfExists();
    // The solver is tested here because the helpers below dereference it.
    const EnlightenSystemInformation* const first =
        settings && manager.GetSolver() ? settings->GetEnlightenSceneMapping().FindSystem(system) : nullptr;
    if (!first)
        return nullptr;
    const EnlightenSceneMapping& mapping = settings->GetEnlightenSceneMapping();
    const Size size = SystemPictures(manager, system).GetSize(type);
    const Grid grid(mapping, system);
    if (size.width == 0 || size.height == 0 || grid.columns <= 0 || grid.rows <= 0)
        return nullptr;
    const bool isLightmap = type == kGITextureIrradiance || type == kGITextureDirectionality;
    // Neighbouring lightmaps overlap by one texel, which must be counted once. Four chunks of 32
    // texels are (32 - 1) * 4 + 1 = 125 wide. Other types have tiles that don't overlap, so they
    // use 0 here.
    const int32_t shared = isLightmap;
    Texture2D* const texture = BuildSystemTexture(uint32_t((size.width - shared) * grid.columns + shared),
                                                  uint32_t((size.height - shared) * grid.rows + shared), type);
    ImageReference pixels;
    if (!texture || !texture->GetWritableImageReference(pixels, 0, 0))
        return nullptr;
    if (isLightmap ? !DrawLightmap(*manager.GetSolver(), *first, type, pixels)
                   : !DrawSystems(manager, mapping, *first, grid, size, type, pixels))
    {
        // The texture belongs to nobody yet, so a failed drawing has to destroy it here.
        DestroyObjectHighLevel(texture);
        return nullptr;
    }
    // The pixels were written in CPU memory, and the GPU sees them only after this.
    texture->Apply(false);
    return texture;
}
