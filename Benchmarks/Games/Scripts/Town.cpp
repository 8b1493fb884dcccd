/*
 * Builds a town once and then leaves only the carts moving. Town's Start makes houses and carts
 * through Put, which copies the given pieces in turn, then adds the lamps, and may switch the main
 * camera to deferred rendering. From then on each Cart swings about the place where Town has put
 * it.
 */
#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Lights.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"

#include <cmath>

namespace Games
{
using namespace QuarnEngine;

/// Drives up and down its street.
struct Cart : MonoBehaviour
{
    void Start() { m_Start = GetTransform()->GetPosition(); }
    void Update()
    {
        m_Way += Time::GetDeltaTime() * 3;
        // Counts from the start and not from the last position, so that errors don't add up. The
        // angle grows by 3 * 0.3 = 0.9 a second, which makes about seven seconds for a trip there
        // and back.
        GetTransform()->SetPosition(m_Start + Vector3{0, 0, std::sin(m_Way * 0.3F) * 10});
    }

private:
    Vector3 m_Start;
    float m_Way = 0;
};

/// 100 houses of 30 parts, 500 carts, 20 lamps and four mirrors, as one sees them from a tower.
struct Town : MonoBehaviour
{
    Array<MeshRenderer*>* pieces = nullptr;

    void Start()
    {
        for (int32_t i = 0; i < 100; ++i)
            BuildHouse({float(i % 10) * 12 - 54, 0, float(i / 10) * 12});
        for (int32_t i = 0; i < 500; ++i)
        {
            // Carts stand midway between the columns of houses: cart 123 is at x = 3 * 12 - 48 =
            // -12, with houses at -18 and -6.
            GameObject* cart =
                Put(i, GetTransform(), {float(i % 10) * 12 - 48, 0.5F, float(i / 10) * 2.2F}, {0.5F, 0.5F, 1});
            cart->AddComponent<Cart>();
        }
        for (int32_t i = 0; i < 20; ++i)
        {
            auto* lamp = New<GameObject>("lamp")->AddComponent<Light>();
            lamp->GetTransform()->SetPosition({float(i % 5) * 24 - 48, 4, float(i / 5) * 24 + 6});
            lamp->SetType(LightType::kPoint);
            lamp->SetRange(12);
            lamp->SetColor({1, 0.8F, 0.5F, 1});
            // True for lamps 2, 7, 12 and 17, one in each row.
            if (i % 5 == 2)
                lamp->SetShadows(LightShadows::kHard);
        }
        if (Application::GetCommandLineValue("path") == "deferred")
            Camera::GetMain()->SetRenderingPath(RenderingPath::kDeferred);
    }

private:
    GameObject* Put(int32_t piece, Transform* parent, const Vector3& place, const Vector3& size)
    {
        // Piece numbers may exceed the array, as they wrap round, but it must not be empty.
        GameObject* copy = Object::Instantiate((*pieces)[uint32_t(piece) % pieces->Length()], parent)->GetGameObject();
        copy->GetTransform()->SetLocalPosition(place);
        copy->GetTransform()->SetLocalScale(size);
        copy->SetActive(true);
        return copy;
    }

    void BuildHouse(const Vector3& place)
    {
        Transform* house = New<GameObject>("house")->GetTransform();
        house->SetParent(GetTransform());
        house->SetPosition(place);
        // With pieces one unit high, the walls reach from 0 to 4 and the roof above them from 4 to
        // 5.
        Put(0, house, {0, 2, 0}, {5, 4, 5});
        Put(1, house, {0, 4.5F, 0}, {6, 1, 6});
        for (int32_t i = 0; i < 28; ++i)
        {
            // Seven in a row, on two sides and two floors. Part 17 has x = 3 * 0.7 - 2.1 = 0 and y
            // = 1.8 + 1.2 = 3, and as 17 / 7 = 2 is even, it is on the side at z = -2.5.
            const float x = float(i % 7) * 0.7F - 2.1F, y = float(i / 14) * 1.8F + 1.2F, z = i / 7 % 2 ? 2.5F : -2.5F;
            Put(2 + i % 3, house, {x, y, z}, {0.5F, 1, 0.1F});
        }
    }
};

static const auto s_Cart = Class<Cart, MonoBehaviour>("Games.Cart");
static const auto s_Town = Class<Town, MonoBehaviour>("Games.Town").Field("pieces", &Town::pieces);
} // namespace Games
