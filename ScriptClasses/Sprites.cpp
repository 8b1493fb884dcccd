/*
 * Ties the sprite types to their script classes, and passes three kinds of news from the engine to
 * C++ callbacks: a changed sprite, a wanted atlas and a registered atlas. The callbacks are plain
 * function pointers that may be null, so each is tested before its call.
 */
#include "ScriptClasses/Sprites.h"

namespace QuarnEngine
{

namespace
{

constexpr const char* kAssembly = "QuarnEngine.CoreModule.dll";

const auto s_SecondarySpriteTexture = Class<SecondarySpriteTexture>("QuarnEngine.SecondarySpriteTexture", kAssembly)
                                          .Field("name", &SecondarySpriteTexture::name)
                                          .Field("texture", &SecondarySpriteTexture::texture);
// The script class calls these fields m_Name and m_Guid, so the strings differ from the C++
// members.
const auto s_SpriteBone = Class<SpriteBone>("QuarnEngine.Q2D.SpriteBone", kAssembly)
                              .Field("m_Name", &SpriteBone::name)
                              .Field("m_Guid", &SpriteBone::guid);
const auto s_Sprite = Class<Sprite, Object>("QuarnEngine.Sprite", kAssembly).ConstructedAtBirth();

void InvokeSpriteChanged(SpriteRenderer* renderer)
{
    // Each renderer has one pointer of its own: setting it again replaces the earlier listener.
    if (renderer->onSpriteChanged)
        renderer->onSpriteChanged(renderer);
}
const auto s_SpriteRenderer = Class<SpriteRenderer, Renderer>("QuarnEngine.SpriteRenderer", kAssembly)
                                  .ConstructedAtBirth()
                                  .Method("InvokeSpriteChanged", &InvokeSpriteChanged, 0);

const auto s_SpriteMask =
    Class<SpriteMask, Renderer>("QuarnEngine.SpriteMask", "QuarnEngine.SpriteMaskModule.dll").ConstructedAtBirth();
const auto s_SortingGroup =
    Class<SortingGroup, Behaviour>("QuarnEngine.Rendering.SortingGroup", kAssembly).ConstructedAtBirth();
const auto s_SpriteAtlas = Class<SpriteAtlas, Object>("QuarnEngine.Q2D.SpriteAtlas", kAssembly).ConstructedAtBirth();

/// Whether somebody listens.
bool RequestAtlas(std::string tag)
{
    if (SpriteAtlasManager::atlasRequested)
        SpriteAtlasManager::atlasRequested(tag);
    // Read after the call, so a listener that removes itself turns the answer to false. True does
    // not mean that the atlas is there, as it may be registered later.
    return SpriteAtlasManager::atlasRequested;
}
void PostRegisteredAtlas(SpriteAtlas* atlas)
{
    if (SpriteAtlasManager::atlasRegistered)
        SpriteAtlasManager::atlasRegistered(atlas);
    // Has its own pointer, so tilemaps are told even if nobody has set atlasRegistered.
    if (SpriteAtlasManager::s_TellTilemaps)
        SpriteAtlasManager::s_TellTilemaps(atlas);
}
const auto s_SpriteAtlasManager = Class<void>("QuarnEngine.Q2D.SpriteAtlasManager", kAssembly)
                                      .StaticMethod("RequestAtlas", &RequestAtlas)
                                      .StaticMethod("PostRegisteredAtlas", &PostRegisteredAtlas);

} // namespace

} // namespace QuarnEngine
