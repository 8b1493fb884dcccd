/*
 * Start makes 200 particle systems by going through the kinds in turn, and Update then pushes one
 * in ten along x. They share one array, which Start has to fill before Update reads it.
 */
#include "ScriptClasses/Particles.h"
#include "ScriptClasses/Script.h"

#include <cmath>

namespace Games
{
using namespace QuarnEngine;

/// 200 fires, of four kinds. One in ten wanders.
struct Fires : MonoBehaviour
{
    Array<ParticleSystem*>* kinds = nullptr;

    void Start()
    {
        m_All = Array<ParticleSystem*>::New(200);
        for (uint32_t i = 0; i < m_All->Length(); ++i)
        {
            // The modulo needs at least one entry in kinds.
            ParticleSystem* fire = Object::Instantiate((*kinds)[i % kinds->Length()]);
            // Twenty to a row: fire 25 stands at x = 5 * 3 - 30 = -15 and z = 1 * 4 = 4.
            fire->GetTransform()->SetPosition({float(i % 20) * 3 - 30, 0.5F, float(i / 20) * 4});
            fire->GetGameObject()->SetActive(true);
            fire->Play();
            (*m_All)[i] = fire;
        }
    }

    void Update()
    {
        for (uint32_t i = 0; i < m_All->Length(); i += 10)
        {
            Transform* fire = (*m_All)[i]->GetTransform();
            fire->SetPosition(fire->GetPosition() + Vector3{std::sin(Time::GetTime()) * 0.05F, 0, 0});
        }
    }

private:
    Array<ParticleSystem*>* m_All = nullptr;
};

static const auto s_Fires = Class<Fires, MonoBehaviour>("Games.Fires").Field("kinds", &Fires::kinds);
} // namespace Games
