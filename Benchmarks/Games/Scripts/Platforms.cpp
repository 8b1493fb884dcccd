/*
 * Builds a side-view level from one sprite and lets physics move the frogs in it. Start seeds the
 * random numbers, then makes the ground, the birds, the frogs and the effectors, and picks the
 * frog that LateUpdate follows with the camera. Birds and frogs are copies from Put; a frog then
 * gets a collider, a body and the script that makes it hop.
 */
#include "ScriptClasses/Animators.h"
#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Effectors2D.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Tilemaps.h"

#include <cmath>

namespace Games
{
using namespace QuarnEngine;

/// Hops about, and turns where it looks.
struct Frog : MonoBehaviour
{
    void Start() { m_Body = GetComponent<Rigidbody2D>(); }
    void FixedUpdate()
    {
        // Hops once in 60 physics steps. The count starts at a random number, so that the frogs
        // hop at different times: one that starts at 45 first hops in its 15th step.
        if (++m_Steps % 60 == 0)
            m_Body->AddForce({Random::Range(-2.0F, 2.0F), 5}, ForceMode2D::kImpulse);
    }
    void Update() { GetComponent<SpriteRenderer>()->SetFlipX(m_Body->GetVelocity().x < 0); }
    void OnCollisionEnter2D(Collision2D*) { ++m_Landings; }

private:
    Rigidbody2D* m_Body = nullptr;
    int32_t m_Steps = Random::Range(0, 60), m_Landings = 0;
};

/// A level of 300 by 60 tiles with 200 frogs, 300 birds, platforms, belts and ponds. The camera follows a frog.
struct Platforms : MonoBehaviour
{
    SpriteRenderer* bird = nullptr; // with an animator

    void Start()
    {
        // Has to come before the frogs are made, since their step counts draw from this generator.
        Random::InitState(1);
        BuildGround();
        // Four rows of 75: bird 80 goes to x = 5 * 4 + 2 = 22 and y = 1 * 3 + 22 = 25.
        for (int32_t i = 0; i < 300; ++i)
            Put({float(i % 75) * 4 + 2, float(i / 75) * 3 + 22});
        for (int32_t i = 0; i < 200; ++i)
        {
            GameObject* frog = Put({float(i) * 1.5F + 1, 16});
            frog->AddComponent<CapsuleCollider2D>()->SetSize({0.6F, 0.8F});
            auto* body = frog->AddComponent<Rigidbody2D>();
            // Otherwise contacts would tip the capsules over.
            body->SetConstraints(kFreezeRotation2D);
            body->SetInterpolation(RigidbodyInterpolation2D::kInterpolate);
            frog->AddComponent<Frog>();
            // Frog 100 starts at x = 151, near the middle of the level. LateUpdate relies on one
            // frog being picked here.
            if (i == 100)
                m_Hero = frog->GetTransform();
        }
        for (int32_t i = 0; i < 60; ++i)
            AddEffector(i);
    }

    void LateUpdate()
    {
        // By LateUpdate the frame's Update calls are over, so the camera doesn't lag behind them.
        const Vector3 place = m_Hero->GetPosition();
        Camera::GetMain()->GetTransform()->SetPosition({place.x, place.y + 3, -10});
    }

private:
    GameObject* Put(const Vector2& place)
    {
        GameObject* copy = Object::Instantiate(bird)->GetGameObject();
        copy->GetTransform()->SetPosition({place.x, place.y, 0});
        copy->SetActive(true);
        return copy;
    }

    void BuildGround()
    {
        auto* object = New<GameObject>("ground");
        object->AddComponent<Grid>();
        auto* map = object->AddComponent<Tilemap>();
        object->AddComponent<TilemapRenderer>()->SetMaterial(bird->GetSharedMaterial());
        auto* tile = ScriptableObject::CreateInstance<Tile>();
        tile->sprite = bird->GetSprite();
        tile->colliderType = TileColliderType::kGrid;
        for (int32_t x = 0; x < 300; ++x)
        {
            // The ground is a wave: x = 8 gives 12.99, cut to 12, so tiles fill y = 0 to 11.
            const auto top = int32_t(10 + 3 * std::sin(float(x) * 0.2F));
            for (int32_t y = 0; y < top; ++y)
                map->SetTile({x, y, 0}, tile);
            // Ledges five tiles wide with gaps of seven: x = 12 to 16 is filled, 17 to 23 is free.
            for (const int32_t y : {18, 40, 50})
                if (x % 12 < 5)
                    map->SetTile({x, y, 0}, tile);
        }
        object->AddComponent<Rigidbody2D>()->SetBodyType(RigidbodyType2D::kStatic);
        // Hands the shapes of the tiles to the composite collider below, which merges them and
        // needs the rigidbody above.
        object->AddComponent<TilemapCollider2D>()->SetUsedByComposite(true);
        object->AddComponent<CompositeCollider2D>();
    }

    static void AddEffector(int32_t i)
    {
        auto* object = New<GameObject>("effector");
        object->GetTransform()->SetPosition({float(i) * 5 + 2, 14, 0});
        auto* box = object->AddComponent<BoxCollider2D>();
        // An effector acts only through colliders that are marked like this.
        box->SetUsedByEffector(true);
        // The kinds take turns: effector 7 has the remainder 1, so it is a belt, at x = 7 * 5 + 2
        // = 37.
        if (i % 3 == 0)
        {
            box->SetSize({3, 0.3F});
            object->AddComponent<PlatformEffector2D>();
        }
        else if (i % 3 == 1)
        {
            box->SetSize({3, 0.3F});
            object->AddComponent<SurfaceEffector2D>()->SetSpeed(2);
        }
        else
        {
            box->SetSize({4, 5});
            // Bodies have to get into the pond to float, and a solid box would stop them at its
            // edge.
            box->SetTrigger(true);
            object->AddComponent<BuoyancyEffector2D>()->SetDensity(2);
        }
    }

    Transform* m_Hero = nullptr;
};

static const auto s_Frog = Class<Frog, MonoBehaviour>("Games.Frog");
static const auto s_Platforms = Class<Platforms, MonoBehaviour>("Games.Platforms").Field("bird", &Platforms::bird);
} // namespace Games
