#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Sprites/PixelSnapSpacing.h"
#include "Runtime/Sprites/SpriteAtlasManager.h"

#define ATLAS "QuarnEngine.Q2D.SpriteAtlas"

/// Sprites that could not be loaded leave their places in the array as they are, and count, too.
static int32_t Fill(ScriptingArrayPtr array, const dynamic_array<Sprite*>& sprites)
{
    for (size_t i = 0; i < sprites.size(); ++i)
        if (sprites[i])
            SetScriptingArrayElement(array, uint32_t(i), GetOrCreateScriptingWrapper(sprites[i]));
    return int32_t(sprites.size());
}

static const CoreInternalCalls s_Calls(
    []
    {
        using Sprites = Results<Sprite, "sprites">;
        BindProperty<&SpriteAtlas::IsVariant>(ATLAS, "isVariant");
        BindProperty<&SpriteAtlas::GetTag>(ATLAS, "tag");
        BindProperty<&SpriteAtlas::GetSpriteCount>(ATLAS, "spriteCount");
        BindInternalCall(ATLAS "::CanBindTo", [](const SpriteAtlas& self, Required<Sprite, "sprite"> sprite)
                         { return self.CanBindTo(sprite); });
        BindInternalCall<&SpriteAtlas::GetSprite>(ATLAS "::GetSprite");
        BindInternalCall(ATLAS "::GetSpritesScripting", [](SpriteAtlas& self, Sprites results)
                         { return Fill(results.array, self.GetSprites(results.GetCapacity())); });
        BindInternalCall(ATLAS "::GetSpritesWithNameScripting",
                         [](SpriteAtlas& self, Sprites results, core::string_ref name)
                         { return Fill(results.array, self.GetSpritesWithName(name, results.GetCapacity())); });

        BindInternalCall("QuarnEngine.Q2D.SpriteAtlasManager::Register",
                         [](PPtr<SpriteAtlas> atlas) { GetSpriteAtlasManager().Register(atlas); });
        BindProperty<&GetPixelSnapSpacing, &SetPixelSnapSpacing>("QuarnEngine.Q2D.PixelPerfectRendering",
                                                                 "pixelSnapSpacing");
    });
