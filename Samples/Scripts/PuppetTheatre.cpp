/*
 * Plays two acts in front of a sky that is loaded on demand. BringSkies sets the handler that
 * fetches a missing atlas from its bundle; Play raises the hill, waits for the moon's texture,
 * releases the moths and then swaps the puppets after each act. The handler has to be there when
 * the atlas is asked for, or Play waits on.
 */
#include "Samples/Scripts/PuppetTheatre.h"

#include "ScriptClasses/AssetBundle.h"
#include "ScriptClasses/Materials.h"
#include "ScriptClasses/SpriteShapes.h"

namespace Lanterns
{
void PuppetTheatre::BringSkies()
{
    // The tag serves as file name and as asset name: for "sky", the bundle "sky" in the streaming
    // assets is opened and the atlas "sky" taken out of it.
    SpriteAtlasManager::atlasRequested = [](const std::string& tag)
    {
        Tell("The puppet theatre has no %s yet.", tag.c_str());
        AssetBundle* bundle = AssetBundle::LoadFromFile(Application::GetStreamingAssetsPath() + "/" + tag);
        SpriteAtlasManager::Register(bundle->LoadAsset<SpriteAtlas>(tag));
        bundle->Unload(false);
    };
}

IEnumerator* PuppetTheatre::Play()
{
    RaiseHill();
    // The moon's sprite brings no texture of its own. It has one as soon as its atlas is
    // registered.
    while (!moon->GetSprite()->GetTexture())
        co_yield nullptr;
    Tell("The moon rises.");
    ReleaseMoths();
    for (const char* act : {"the first act", "the second act"})
    {
        TellWhoIsInFront();
        for (int frame = 0; frame < 3; ++frame) // wait until the place is drawn
            co_yield nullptr;
        TakePicture(act);
        co_yield New<WaitForSeconds>(0.1F);
        // Places and sorting orders change together, so whoever stood behind comes to the front on
        // the other side. The orders have to be 0 and 1, since 1 - order turns one into the other.
        // After two acts both are back where they began.
        Transform* const places[] = {(*puppets)[0]->GetTransform(), (*puppets)[1]->GetTransform()};
        const Vector3 place = places[0]->GetLocalPosition();
        places[0]->SetLocalPosition(places[1]->GetLocalPosition());
        places[1]->SetLocalPosition(place);
        for (SortingGroup* puppet : *puppets)
            puppet->SetSortingOrder(1 - puppet->GetSortingOrder());
    }
}

void PuppetTheatre::TellWhoIsInFront()
{
    const int front = (*puppets)[0]->GetSortingOrder() > (*puppets)[1]->GetSortingOrder() ? 0 : 1;
    Tell("Now %s stands before %s.", (*puppets)[front]->GetName().c_str(), (*puppets)[1 - front]->GetName().c_str());
}

/// Four points, with grass wherever it isn't steep.
void PuppetTheatre::RaiseHill()
{
    auto* hill = New<GameObject>("hill")->AddComponent<SpriteShapeRenderer>();
    hill->GetTransform()->SetParent(moon->GetTransform()->GetParent(), false);
    hill->SetSharedMaterials(Array<Material*>::New({moon->GetSharedMaterial(), moon->GetSharedMaterial()}));
    // Before the cloth, which has -10, and behind the moon, which has -5.
    hill->SetSortingOrder(-6);

    constexpr int32_t kCurved = 1;
    const ShapeGenerationSettings settings{.fillTexture = grass->GetTexture(), .fillPixelsPerUnit = 8};
    // The outer points lie on the edges of the cloth, 3.75 to each side and 2.75 down. The left
    // side goes straight up, at 90 degrees, and so lies outside the range from -80 to 80 that gets
    // sprite 0, the grass.
    SpriteShapeUtility::GenerateSpriteShape(
        hill, settings,
        Array<ShapePoint>::New({{{-3.75F, -2.75F, 0}},
                                {{-3.75F, -2, 0}, {0, 0, 0}, {1, 0, 0}, kCurved},
                                {{1.5F, -0.6F, 0}, {-1.5F, 0, 0}, {1, 0, 0}, kCurved},
                                {{3.75F, -2.75F, 0}, {-0.5F, 1, 0}, {0, 0, 0}, kCurved}}),
        Array<ShapePointMetaData>::New(4), Array<ShapeAngleRange>::New({{-80, 80, 0, Array<int32_t>::New({0})}}),
        Array<Sprite*>::New({grass}), nullptr);
}

/// Releases moths in a spiral around the moon.
void PuppetTheatre::ReleaseMoths()
{
    const Vector3 center = moon->GetTransform()->GetLocalPosition();
    for (int i = 0; i < 500; ++i)
    {
        SpriteRenderer* other = Object::Instantiate(moth);
        // 2.4 radians are about 137.5 degrees, the golden angle, so the moths don't line up in
        // spokes. The distance grows from 0.6 to about 0.95 for the last one.
        const float angle = float(i) * 2.4F, distance = 0.6F + float(i) * 0.0007F;
        // The moths need the moon's parent, because the centre is given in that parent's space.
        other->GetTransform()->SetParent(moon->GetTransform()->GetParent(), false);
        other->GetTransform()->SetLocalPosition(
            {center.x + std::cos(angle) * distance, center.y + std::sin(angle) * distance, 0});
        other->SetFlipY(i % 2 != 0);
        other->SetColor({1, float(i % 10) / 10, 0.5F, 0.8F});
    }
}

static const auto s_PuppetTheatre = Class<PuppetTheatre, MonoBehaviour>("Lanterns.PuppetTheatre")
                                        .Field("moon", &PuppetTheatre::moon)
                                        .Field("moth", &PuppetTheatre::moth)
                                        .Field("grass", &PuppetTheatre::grass)
                                        .Field("puppets", &PuppetTheatre::puppets);
} // namespace Lanterns
