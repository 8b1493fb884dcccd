// A small game: a marble rolls down a track, steered by the arrow keys, and takes the stars on its way. MarbleData.cpp
// builds its scene.

#include "ScriptClasses/Audio.h"
#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/ImmediateGUI.h"
#include "ScriptClasses/Particles.h"
#include "ScriptClasses/Physics.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

/// Turns until the marble comes.
struct Star : MonoBehaviour
{
    void Update() { GetTransform()->Rotate({0, 120 * Time::GetDeltaTime(), 0}); }
};

struct Marble : MonoBehaviour
{
    // Set in the scene.
    GameObject* star = nullptr; // a prefab
    List<Vector3>* starPlaces = nullptr;
    ParticleSystem* sparks = nullptr;
    AudioClip* bell = nullptr;

    void Start()
    {
        for (const Vector3& place : *starPlaces)
            Object::Instantiate(star, place, {});
        m_Body = GetComponent<Rigidbody>();
        m_Eye = Camera::GetMain()->GetTransform();
        m_WayToEye = m_Eye->GetPosition() - GetTransform()->GetPosition();
    }

    void FixedUpdate() { m_Body->AddForce({5 * Input::GetAxis("Horizontal"), 0, 4 * Input::GetAxis("Vertical")}); }

    void LateUpdate()
    {
        m_Eye->SetPosition(GetTransform()->GetPosition() + m_WayToEye);
        if (m_Eye->GetPosition().y < -20) // the marble has fallen off
            SceneManager::LoadScene("Track");
    }

    void OnTriggerEnter(Collider* other)
    {
        if (other->GetGameObject()->CompareTag("Finish"))
            return Arrive();
        sparks->GetTransform()->SetPosition(other->GetTransform()->GetPosition());
        sparks->Emit(30);
        GetComponent<AudioSource>()->PlayOneShot(bell);
        Object::Destroy(other->GetGameObject());
        ++m_Stars;
    }

    void OnGUI()
    {
        GUI::Label({20, 20, 300, 30}, "<size=20>Stars: " + std::to_string(m_Stars) +
                                          "   Best: " + std::to_string(PlayerPrefs::GetInt("best")) + "</size>");
        if (GUI::Button({20, 60, 100, 30}, m_HasArrived ? "Once more" : "Begin anew"))
            SceneManager::LoadScene("Track");
    }

private:
    void Arrive()
    {
        m_HasArrived = true;
        Debug::Log("Arrived with " + std::to_string(m_Stars) + " stars");
        PlayerPrefs::SetInt("best", std::max(m_Stars, PlayerPrefs::GetInt("best")));
        if (Application::IsBatchMode())
            Application::Quit();
    }

    Rigidbody* m_Body = nullptr;
    Transform* m_Eye = nullptr;
    Vector3 m_WayToEye;
    int32_t m_Stars = 0;
    bool m_HasArrived = false;
};

// --- What the player may know ---

static const auto s_Star = Class<Star, MonoBehaviour>("Star");
static const auto s_Marble = Class<Marble, MonoBehaviour>("Marble")
                                 .Field("star", &Marble::star)
                                 .Field("starPlaces", &Marble::starPlaces)
                                 .Field("sparks", &Marble::sparks)
                                 .Field("bell", &Marble::bell);
