/*
 * Binds the script classes for the sprite renderer and the sprite renderer group to native code.
 * Properties pair a getter with a setter of SpriteRenderer, so that scripts go through the same
 * setters as native callers. The other entries are plain calls, and small adapters stand in where
 * a native signature does not suit scripts.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Runtime/Sprites/SpriteRendererGroup.h"

#define RENDERER "QuarnEngine.SpriteRenderer"
#define GROUP "QuarnEngine.Experimental.Q2D.SpriteRendererGroup"

// Fills a sheet that the caller owns instead of handing out the renderer's. When the sprite has no
// further textures the sheet is cleared, or it would keep those of an earlier call.
static void GetSecondaryTextureProperties(SpriteRenderer& self, Required<ShaderPropertySheet, "mbp"> properties)
{
    if (const ShaderPropertySheet* found = self.GetSecondaryTextureProperties())
        properties->CopyPropertiesFrom(*found);
    else
        properties->Clear();
}

static const CoreInternalCalls s_Calls(
    []
    {
        using Self = SpriteRenderer;
        BindProperty<&Self::GetSprite, &Self::SetSprite>(RENDERER, "sprite");
        BindProperty<&Self::GetColor, &Self::SetColor>(RENDERER, "color");
        BindProperty<&Self::GetFlipX, &Self::SetFlipX>(RENDERER, "flipX");
        BindProperty<&Self::GetFlipY, &Self::SetFlipY>(RENDERER, "flipY");
        BindProperty<&Self::GetMaskInteraction, &Self::SetMaskInteraction>(RENDERER, "maskInteraction");
        BindProperty<&Self::GetSpriteSortPoint, &Self::SetSpriteSortPoint>(RENDERER, "spriteSortPoint");
        BindProperty<&Self::GetDrawMode, &Self::SetDrawMode>(RENDERER, "drawMode");
        BindProperty<&Self::GetSize, &Self::SetSize>(RENDERER, "size");
        BindProperty<&Self::GetTileMode, &Self::SetTileMode>(RENDERER, "tileMode");
        BindProperty<&Self::GetAdaptiveModeThreshold, &Self::SetAdaptiveModeThreshold>(RENDERER,
                                                                                       "adaptiveModeThreshold");
        // Without a setter, since the answer follows from the sprite's mesh.
        BindProperty<&Self::ShouldSupportTiling>(RENDERER, "shouldSupportTiling");
        BindInternalCall<&Self::ComputeLocalBounds>(RENDERER "::Internal_GetSpriteBounds_Injected");
        BindInternalCall<&Self::AcquireCurrentMeshData>(RENDERER "::GetCurrentMeshDataPtr");
        BindInternalCall<&GetSecondaryTextureProperties>(RENDERER "::GetSecondaryTextureProperties");

        // A negative count becomes 0 before the cast: -1 as a size_t would be a huge number of
        // infos to read. With 0, the call only clears the group.
        BindInternalCall(GROUP "::AddRenderers", [](const SpriteIntermediateRendererInfo* infos, int32_t count)
                         { SpriteRendererGroup::AddRenderers(infos, size_t(std::max(count, 0))); });
        BindInternalCall<&SpriteRendererGroup::Clear>(GROUP "::Clear");
    });
