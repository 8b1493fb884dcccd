/*
 * Sets up the scene of a canal and leaves the building to a script. AddCanal makes a root object
 * at x = 1000, hands its script the renderers of a square and a round shape, and adds a camera as
 * a child, which so keeps its place relative to the root. Script, material and root come first,
 * because later objects refer to them.
 */
#include "Samples/Canal.h"

#include "GameData/Material.h"
#include "GameData/SceneComponents.h"
#include "GameData/Sprite.h"
#include "GameData/Texture.h"

#include <cmath>

using namespace GameData;

/// Adds a white shape that is one unit wide, so that others can give it any size and colour. It is round, or has
/// corners.
static ObjectRef AddShape(Scene& scene, const char* name, bool isRound, ObjectRef material, const GameObjectRef& parent)
{
    constexpr int kSize = 32;
    std::string pixels;
    for (int y = 0; y < kSize; ++y)
        for (int x = 0; x < kSize; ++x)
        {
            // Measured to the pixel's centre, hence the half: column 0 lies at -15.5 and column 31
            // at 15.5. The corner pixels are about 21.9 away, beyond the radius of 16, and become
            // clear in a round shape.
            const float distance = std::hypot(float(x) - kSize / 2.0F + 0.5F, float(y) - kSize / 2.0F + 0.5F);
            pixels += "\xFF\xFF\xFF";
            pixels += !isRound || distance < kSize / 2.0F ? '\xFF' : '\0';
        }
    const ObjectRef texture =
        scene.sharedAssets.Add(Texture2D({.name = name, .width = kSize, .height = kSize, .pixels = pixels}));
    // As many pixels to the unit as the picture is wide: this makes it 1 unit wide.
    const ObjectRef sprite = scene.AddAsset(
        Sprite({.name = name, .texture = texture, .rect = {0, 0, kSize, kSize}, .pixelsToUnits = kSize}));
    // Being inactive, the shape itself isn't shown; the script gets its renderer.
    return AddComponent(scene.objects, AddGameObject(scene.objects, name, {.parent = parent, .isActive = false}),
                        SpriteRenderer(sprite, material));
}

void AddCanal(DataFolder& data, ObjectRef spriteShader)
{
    const ObjectRef script = data.AddScript("Canal", "Lanterns");
    Scene& scene = data.AddScene("Assets/Canal.quarn");
    const ObjectRef paint = scene.AddAsset(Material({.name = "paint", .shader = spriteShader}));
    const GameObjectRef canal = AddGameObject(scene.objects, "canal", {.position = {1000, 0, 0}}); // away from all else
    AddScriptComponent(scene.objects, canal, script,
                       {Reference("block", "SpriteRenderer", AddShape(scene, "block", false, paint, canal)),
                        Reference("disc", "SpriteRenderer", AddShape(scene, "disc", true, paint, canal))});

    StoredObject eye = OrthographicCamera(5.0F);
    eye["m_ClearFlags"] = 2; // a single colour
    eye["m_BackGroundColor"] = {0.32F, 0.26F, 0.4F, 1};
    eye["m_Depth"] = 1.0F; // over the street
    AddBehaviour(scene.objects, AddGameObject(scene.objects, "eye", {.parent = canal, .position = {0, 0, -10}}),
                 std::move(eye));
}
