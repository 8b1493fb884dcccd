#pragma once

#include "Samples/Scripts/Lantern.h"
#include "ScriptClasses/Physics.h"

namespace Lanterns
{
/// A thing that Ada carries; every kind of tool has a class of its own.
struct Tool : System::Object
{
    virtual std::string Describe() { return "nothing"; }
};

struct Pole : Tool
{
    int32_t length = 0;
    Tool* hook = nullptr; // at its end

    std::string Describe() override;
};

struct Route
{
    int32_t steps = 0;
    float pace = 0;
    String* song = nullptr;
};

/// An asset that several may refer to.
struct Almanac : ScriptableObject
{
    int32_t sunset = 0; // hour

    void OnEnable() { Tell("The almanac is opened."); }
};

/// Comes in a bundle.
struct PriceList : ScriptableObject
{
    List<String*>* goods = nullptr;
    List<int32_t>* pennies = nullptr;
};

/// Falls once somebody lets it go.
struct Coin : MonoBehaviour
{
    void OnCollisionEnter(Collision* collision) { fallenOn = collision->GetGameObject(); }

    GameObject* fallenOn = nullptr;
};

/// Goes through the evening, chapter by chapter.
struct Lamplighter : MonoBehaviour
{
    // Set in the scene.
    String* called = nullptr;
    Route route;
    List<String*>* neighbours = nullptr;
    Array<Lantern*>* lanterns = nullptr;
    GameObject* moth = nullptr; // a prefab
    Almanac* almanac = nullptr;
    Tool* tool = nullptr;

    void Start();
    void OnBell() { m_HeardBell = true; }
    void OnApplicationQuit();

private:
    IEnumerator* Evening();
    IEnumerator* LightTheStreet();
    IEnumerator* WaitInAllWays();
    IEnumerator* HumASong();
    IEnumerator* ChaseMoths();
    IEnumerator* VisitTheSquare();
    IEnumerator* TossCoin();
    IEnumerator* VisitTheFair();
    IEnumerator* VisitTheTheatre();
    IEnumerator* VisitTheYard();
    IEnumerator* VisitTheCanal();
    IEnumerator* VisitTheParade();
    IEnumerator* VisitTheCinema();
    IEnumerator* VisitTheIsland();
    IEnumerator* VisitTheInn();
    IEnumerator* VisitTheForge();
    IEnumerator* VisitTheLake();
    IEnumerator* VisitTheFeast();
    IEnumerator* VisitThePost();
    IEnumerator* GoHome();
    IEnumerator* Stumble();

    bool m_HeardBell = false;
    bool m_HasHummed = false;
};
} // namespace Lanterns
