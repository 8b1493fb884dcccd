/*
 * Lets scripts read and change the sprite list and cycle count of a particle system's texture
 * sheet module. Reading the two counts copes with a system that is gone and gives 0, while the
 * other calls work on a live module. Changes to the list go through EditSprites, after the
 * arguments have been checked.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"

namespace
{
#define TEXTURE_SHEET PARTICLE_SYSTEM "/TextureSheetAnimationModule"
using Sprites = dynamic_array<UVModule::SpriteData>;

// PrepareChange has to run before the list is touched, as rendering may still be using it. Callers
// should therefore not edit the sprites directly.
Sprites& EditSprites(const LiveParticleModuleStruct& module)
{
    module->PrepareChange(ParticleSystem::kWaitForRendering);
    return module->GetModules().uv.sprites;
}

int32_t GetSpriteCount(const ParticleModuleStruct& module)
{
    ParticleSystem* const system = module.Find();
    return system ? int32_t(system->GetModules().uv.sprites.size()) : 0;
}

void AddSprite(const ParticleModuleStruct& module, Object* sprite, ScriptingExceptionPtr* exception)
{
    *exception = sprite ? LiveParticleModuleStruct(module).CheckForScript()
                        : CreateNullReferenceExceptionFormat("sprite is null");
    if (*exception)
        return;
    // The live module is made only now, once the check above has passed.
    Sprites& sprites = EditSprites({module});
    // A list with one empty entry becomes just the new sprite, but two empty entries stay and the
    // sprite is third.
    if (sprites.size() == 1 && sprites[0].sprite.IsNull())
        sprites.clear(); // an empty entry only keeps the place
    sprites.push_back({PPtr<Object>(sprite)});
}

void RemoveSprite(const LiveParticleModuleStruct& module, int32_t index, ScriptingExceptionPtr* exception)
{
    // The index is checked first, so a bad one raises the exception without waiting for rendering.
    if (!CheckListIndex(index, module->GetModules().uv.sprites.size(), exception))
        return;
    Sprites& sprites = EditSprites(module);
    sprites.erase(sprites.begin() + index);
}

void SetSprite(const LiveParticleModuleStruct& module, int32_t index, PPtr<Object> sprite,
               ScriptingExceptionPtr* exception)
{
    // Unlike AddSprite, this has no null check, so an entry can be emptied.
    if (CheckListIndex(index, module->GetModules().uv.sprites.size(), exception))
        EditSprites(module)[size_t(index)].sprite = sprite;
}

PPtr<Object> GetSprite(const LiveParticleModuleStruct& module, int32_t index, ScriptingExceptionPtr* exception)
{
    const Sprites& sprites = module->GetModules().uv.sprites;
    // A bad index gives an empty reference along with the exception.
    return CheckListIndex(index, sprites.size(), exception) ? sprites[size_t(index)].sprite : PPtr<Object>();
}

void BindSprites()
{
    BindInternalCall<&GetSpriteCount>(TEXTURE_SHEET "::get_spriteCount_Injected");
    BindInternalCall<&AddSprite>(TEXTURE_SHEET "::AddSprite_Injected");
    BindInternalCall<&RemoveSprite>(TEXTURE_SHEET "::RemoveSprite_Injected");
    BindInternalCall<&SetSprite>(TEXTURE_SHEET "::SetSprite_Injected");
    BindInternalCall<&GetSprite>(TEXTURE_SHEET "::GetSprite_Injected");
}
} // namespace

// Constructing this static object hands over the function that does the binding, so nothing has to
// call it by name.
static const ParticleInternalCalls s_Calls(
    []
    {
        BindProperty<[](const ParticleModuleStruct& module)
                     {
                         ParticleSystem* const system = module.Find();
                         // Cycles are kept as a float and cut to a whole number here: 2.5 reads as
                         // 2.
                         return system ? int32_t(system->GetModules().uv.cycles) : 0;
                     },
                     [](const LiveParticleModuleStruct& module, int32_t count)
                     {
                         float cycles = float(count);
                         UVModule::kRateRange.Limit(cycles);
                         // The lambda holds cycles by reference, so it must run before the setter
                         // returns.
                         ChangeParticleSystem(
                             *module, [&] { module->GetModules().uv.cycles = cycles; }, true);
                     }>(TEXTURE_SHEET, "cycleCount");
        BindSprites();
    });
