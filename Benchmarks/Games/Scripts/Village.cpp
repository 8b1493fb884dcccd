/*
 * Loads scripts, coroutines, triggers and the making of objects at once. Village's Start sets up
 * the villagers, which from then on move, count and blink by themselves. Its Update adds new
 * sparks in each frame, and these destroy themselves, so that their number levels off.
 */
#include "ScriptClasses/Physics.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"

#include <cmath>

namespace Games
{
using namespace QuarnEngine;

/// Wanders about, counts who is near, and blinks now and then.
struct Villager : MonoBehaviour
{
    void Start()
    {
        m_Home = GetTransform()->GetPosition();
        StartCoroutine(Blink());
    }
    void Update()
    {
        m_Time += Time::GetDeltaTime();
        GetTransform()->SetPosition(m_Home + Vector3{std::sin(m_Time), 0, std::cos(m_Time * 0.7F)});
    }
    // Comes once for each contact in each physics step, so the count is a running total and not
    // the number of neighbours at the moment.
    void OnTriggerStay(Collider*) { ++m_Neighbours; }

private:
    IEnumerator* Blink()
    {
        // Has no end of its own and stops with the villager. It waits in turn for the next frame
        // and for a tenth of a second.
        for (int32_t i = 0;; ++i)
        {
            if (i % 2)
                co_yield New<WaitForSeconds>(0.1F);
            else
                co_yield nullptr;
        }
    }

    Vector3 m_Home;
    float m_Time = 0;
    int32_t m_Neighbours = 0;
};

/// Flies for a moment.
struct Spark : MonoBehaviour
{
    void Update()
    {
        GetTransform()->SetPosition(GetTransform()->GetPosition() + Vector3{0, 0.1F, 0});
        // A spark goes in its eleventh Update, 1.1 higher than it began. With 200 new ones in a
        // frame, about 2,200 are there at a time.
        if (++m_Age > 10)
            Object::Destroy(GetGameObject());
    }

private:
    int32_t m_Age = 0;
};

/// 3,000 villagers, of whom 500 have a feeling for others, and 200 sparks that come and go in each frame.
struct Village : MonoBehaviour
{
    MeshRenderer* villager = nullptr;
    MeshRenderer* spark = nullptr;

    void Start()
    {
        for (int32_t i = 0; i < 3000; ++i)
        {
            GameObject* copy = Object::Instantiate(villager)->GetGameObject();
            copy->GetTransform()->SetPosition({float(i % 60) * 1.5F - 45, 0.5F, float(i / 60) * 1.5F});
            copy->AddComponent<Villager>();
            if (i % 6 == 0)
            {
                // These villagers stand 6 * 1.5 = 9 apart in a row but 1.5 from the next row. Two
                // radii make 2.4, so at the start they touch those directly before and behind
                // them.
                copy->AddComponent<SphereCollider>()->SetRadius(1.2F);
                copy->GetComponent<SphereCollider>()->SetTrigger(true);
                auto* body = copy->AddComponent<Rigidbody>();
                // The script moves the villager, so gravity and pushes must not; the body is still
                // needed for trigger messages.
                body->SetKinematic(true);
            }
            copy->SetActive(true);
        }
    }

    void Update()
    {
        for (int32_t i = 0; i < 200; ++i)
        {
            GameObject* copy = Object::Instantiate(spark)->GetGameObject();
            copy->GetTransform()->SetPosition({float(i % 20) * 4 - 40, 2, float(i / 20) * 8});
            copy->AddComponent<Spark>();
            copy->SetActive(true);
        }
    }
};

static const auto s_Villager = Class<Villager, MonoBehaviour>("Games.Villager");
static const auto s_Spark = Class<Spark, MonoBehaviour>("Games.Spark");
static const auto s_Village = Class<Village, MonoBehaviour>("Games.Village")
                                  .Field("villager", &Village::villager)
                                  .Field("spark", &Village::spark);
} // namespace Games
