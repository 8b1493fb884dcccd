/*
 * Hands out the one shared set of properties, and reports the textures of its sheet as garbage
 * collection roots, so that a texture to which only a global property refers still counts as used.
 */
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Shaders/TexturesOfSheet.h"

static LazyStaticObject<GlobalShaderProperties> s_Properties(kMemShader, "Rendering", "GlobalShaderProperties");

GlobalShaderProperties& GetGlobalShaderProperties()
{
    return *s_Properties;
}

static void KeepTextures(dynamic_array<int32_t>& instanceIDs)
{
    AppendTextures(GetGlobalShaderProperties().sheet, instanceIDs);
}
static InitializeCleanupRecord s_UsedTextures([](void*) { GetGCRootCallbacks().Register(&KeepTextures); },
                                              [](void*) { GetGCRootCallbacks().Unregister(&KeepTextures); });
