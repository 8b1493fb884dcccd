/*
 * Lets scripts read and replace the texture of the shape module. Reading yields an empty pointer
 * if the system is gone, and writing goes through ChangeParticleSystem.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Runtime/Graphics/Texture2D.h"

static const ParticleInternalCalls s_Calls(
    []
    {
        BindProperty<[](const ParticleModuleStruct& module)
                     {
                         ParticleSystem* const system = module.Find();
                         return system ? system->GetModules().shape.texture : PPtr<Texture2D>();
                     },
                     [](const LiveParticleModuleStruct& module, PPtr<Texture2D> texture)
                     {
                         ShapeModule& shape = module->GetModules().shape;
                         ChangeParticleSystem(*module,
                                              [&]
                                              {
                                                  // Both writes belong in the same change, so that the
                                                  // new texture is not paired with the old pixels.
                                                  // AcquireSource updates textureData from the texture
                                                  // later, while the shape is enabled.
                                                  shape.texture = texture;
                                                  shape.textureData = {}; // its pixels may be others by now
                                              });
                     }>(PARTICLE_SYSTEM "/ShapeModule", "texture");
    });
