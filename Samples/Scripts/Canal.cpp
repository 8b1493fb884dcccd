#include "Samples/Scripts/Canal.h"

#include <cmath>

namespace Lanterns
{
static constexpr float kSurface = -1.5F;
static constexpr Color kStone = {0.45F, 0.45F, 0.5F, 1}, kWood = {0.55F, 0.38F, 0.2F, 1};

// --- Building ---

GameObject* Canal::Put(SpriteRenderer* shape, const char* name, const Vector2& place, const Vector2& size,
                       const Color& color, Transform* parent)
{
    SpriteRenderer* thing = Object::Instantiate(shape);
    thing->SetColor(color);
    thing->SetName(name);
    thing->GetGameObject()->SetActive(true);
    thing->GetTransform()->SetParent(parent ? parent : GetTransform(), false);
    thing->GetTransform()->SetLocalPosition({place.x, place.y, 0});
    thing->GetTransform()->SetLocalScale({size.x, size.y, 1});
    return thing->GetGameObject();
}

Rigidbody2D* Canal::Drop(SpriteRenderer* shape, const char* name, const Vector2& place, const Vector2& size,
                         const Color& color)
{
    GameObject* thing = Put(shape, name, place, size, color);
    if (shape == disc)
        thing->AddComponent<CircleCollider2D>()->SetRadius(0.5F);
    else
        thing->AddComponent<BoxCollider2D>();
    thing->AddComponent<Flotsam>();
    auto* body = thing->AddComponent<Rigidbody2D>();
    body->SetUsesAutoMass(true);
    return body;
}

/// Five blocks, one collider.
void Canal::BuildQuay()
{
    m_Quay = New<GameObject>("the quay");
    m_Quay->GetTransform()->SetParent(GetTransform(), false);
    m_Quay->AddComponent<Rigidbody2D>()->SetBodyType(RigidbodyType2D::kStatic);
    auto* whole = m_Quay->AddComponent<CompositeCollider2D>();
    for (int i = 0; i < 5; ++i)
        Put(block, "a block", {-6 + 0.8F * float(i), -1}, {0.8F, 1}, kStone, m_Quay->GetTransform())
            ->AddComponent<BoxCollider2D>()
            ->SetUsedByComposite(true);
    whole->GenerateGeometry();
    m_Crate = Drop(block, "a crate", {-5, 0}, {0.8F, 0.8F}, kWood)->GetComponent<Flotsam>();
    Tell("The quay is of %s. A crate is set down.", whole->GetPathCount() == 1 ? "one piece" : "many pieces");
}

void Canal::FillWater()
{
    constexpr float kDepth = 3;
    auto* water = New<GameObject>("the water");
    water->GetTransform()->SetParent(GetTransform(), false);
    water->GetTransform()->SetLocalPosition({0.5F, kSurface - kDepth / 2, 0});
    auto* pool = water->AddComponent<BoxCollider2D>();
    pool->SetSize({5, kDepth});
    pool->SetTrigger(true);
    pool->SetUsedByEffector(true);
    auto* lift = water->AddComponent<BuoyancyEffector2D>();
    lift->SetSurfaceLevel(kDepth / 2);
    lift->SetDensity(2);
    Put(block, "blue", {}, {5, kDepth}, {0.15F, 0.3F, 0.5F, 0.6F}, water->GetTransform());
}

/// Planks between two posts, over the water.
void Canal::HangBridge()
{
    constexpr int kPlankCount = 6;
    constexpr float kLength = 0.8F, kHeight = 1, kStart = -2;
    Rigidbody2D* last = nullptr;
    for (int i = 0; i <= kPlankCount; ++i)
    {
        const bool isPost = i == kPlankCount;
        const Vector2 place = {kStart + kLength * (float(i) + 0.5F), kHeight};
        Rigidbody2D* plank = isPost ? nullptr : Drop(block, "a plank", place, {kLength, 0.12F}, kWood);
        // Each plank hangs on the one before, the first and the last also on the air.
        GameObject* owner = isPost ? last->GetGameObject() : plank->GetGameObject();
        auto* hinge = owner->AddComponent<HingeJoint2D>();
        hinge->SetAnchor({isPost ? 0.5F : -0.5F, 0});
        if (!isPost && last)
            hinge->SetConnectedBody(last);
        hinge->SetBreakForce(60);
        if (!isPost)
            owner->AddComponent<Plank>();
        last = plank;
    }
}

/// Lays tiles in two shades. They are half as wide as the sprite.
Tilemap* Canal::LayTiles(const char* name, const Vector2& place, const Vector3Int& size, const Color& color)
{
    Tile* tiles[2];
    for (int i = 0; i < 2; ++i)
    {
        const float shade = i == 0 ? 1 : 0.85F;
        tiles[i] = ScriptableObject::CreateInstance<Tile>();
        tiles[i]->sprite = block->GetSprite();
        tiles[i]->color = {color.r * shade, color.g * shade, color.b * shade, 1};
        tiles[i]->colliderType = TileColliderType::kGrid;
    }
    auto* object = New<GameObject>(name);
    object->GetTransform()->SetParent(GetTransform(), false);
    object->GetTransform()->SetLocalPosition({place.x, place.y, 0});
    object->GetTransform()->SetLocalScale({0.5F, 0.5F, 1});
    object->AddComponent<Grid>();
    auto* map = object->AddComponent<Tilemap>();
    object->AddComponent<TilemapRenderer>()->SetMaterial(block->GetSharedMaterial());
    for (int32_t x = 0; x < size.x; ++x)
        for (int32_t y = 0; y < size.y; ++y)
            map->SetTile({x, y, 0}, tiles[(x + y) % 2]);
    object->AddComponent<TilemapCollider2D>();
    return map;
}

void Canal::SetUpRaft()
{
    m_Bed = LayTiles("the river bed", {3.5F, -3}, {7, 2, 1}, kStone);
    GameObject* raft = LayTiles("a raft", {4.5F, 0}, {3, 2, 1}, kWood)->GetGameObject();
    m_Raft = raft->AddComponent<Flotsam>();
    raft->AddComponent<Rigidbody2D>();
}

void Plank::OnJointBreak2D(Joint2D*)
{
    s_IsBridgeBroken = true;
    int32_t count = 0;
    for (HingeJoint2D* hinge : *FindObjectsOfType<HingeJoint2D>())
    {
        count += hinge->IsEnabled();
        hinge->SetEnabled(false);
    }
    Tell("The stone breaks the bridge: %s.", count >= 5 ? "all of it falls" : "it holds on a few hinges");
}

// --- What happens there ---

IEnumerator* Canal::Flow()
{
    BuildQuay();
    FillWater();
    HangBridge();
    SetUpRaft();
    Rigidbody2D* cork = Drop(disc, "a ball of cork", {0.5F, 0.5F}, {0.6F, 0.6F}, {0.8F, 0.6F, 0.4F, 1});
    GameObject* stage = Put(block, "a landing stage", {-3.5F, 2}, {1.6F, 0.15F}, kWood);
    stage->AddComponent<BoxCollider2D>()->SetUsedByEffector(true);
    stage->AddComponent<PlatformEffector2D>();
    for (int frame = 0; frame < 3; ++frame) // wait until the place is drawn
        co_yield nullptr;
    TakePicture("the canal");
    co_yield New<WaitForSeconds>(0.1F);

    Time::SetTimeScale(4); // saves time
    Rigidbody2D* apple = Drop(disc, "an apple", {-3.5F, 0.2F}, {0.4F, 0.4F}, {0.8F, 0.15F, 0.1F, 1});
    apple->SetVelocity({0, 9});
    co_yield New<WaitForSeconds>(6);
    const float depth = cork->GetTransform()->GetLocalPosition().y - kSurface;
    Tell("A ball of cork has fallen into the water. %s.",
         std::fabs(depth) < 0.01F ? "Half of it looks out" : "It isn't to be seen");
    const float height = apple->GetTransform()->GetLocalPosition().y;
    Tell("An apple is thrown up through the landing stage, and %s.", height > 2 ? "lies on it" : "falls back");
    const RaycastHit2D hit = PhysicsScene2D().GetRayIntersection(
        m_Crate->GetTransform()->GetPosition() + Vector3{0, 0, -10}, {0, 0, 1}, 100);
    Tell("She points at %s.", hit ? hit.GetCollider()->GetName().c_str() : "nothing");
    Tell("A raft has come down on the river bed, and %s.",
         m_Raft->GetComponent<Rigidbody2D>()->IsSleeping() ? "rests" : "rocks");

    Rigidbody2D* stone = Drop(disc, "a stone", {2, 4}, {0.7F, 0.7F}, kStone);
    stone->GetComponent<CircleCollider2D>()->SetDensity(20);
    for (int32_t x = 0; x < 7; ++x)
        for (int32_t y = 0; y < 2; ++y)
            m_Bed->SetTile({x, y, 0}, nullptr);
    while (!Plank::s_IsBridgeBroken)
        co_yield New<WaitForFixedUpdate>();
    Time::SetTimeScale(0.5F); // for the picture
    for (int frame = 0; frame < 3; ++frame)
        co_yield nullptr;
    TakePicture("the broken bridge");
    co_yield New<WaitForSeconds>(0.05F);
    Time::SetTimeScale(4);
    co_yield New<WaitForSeconds>(1);
    Tell("The river bed is dug away. The raft has left it %s.",
         m_Raft->departures == 1 ? "for good" : "more than once");

    m_Quay->SetActive(false);
    co_yield New<WaitForSeconds>(1);
    Tell("The quay is gone, and the crate %s.", m_Crate->departures == 1 ? "with it" : "hangs in the air");
    Time::SetTimeScale(1);
}

static const auto s_Flotsam = Class<Flotsam, MonoBehaviour>("Lanterns.Flotsam");
static const auto s_Plank = Class<Plank, MonoBehaviour>("Lanterns.Plank");
static const auto s_Canal =
    Class<Canal, MonoBehaviour>("Lanterns.Canal").Field("block", &Canal::block).Field("disc", &Canal::disc);
} // namespace Lanterns
