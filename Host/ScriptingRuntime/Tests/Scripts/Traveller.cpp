/*
 * Gives measurements a behaviour of realistic weight: a mix of numbers, truth values, vectors, a
 * colour, an array and a string, each registered by name, and an Update that does next to nothing,
 * so that the cost around the call outweighs the call itself.
 */
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{

/// A script as games have them by the thousand: twenty fields, and little to do. For measurements.
struct Traveller : MonoBehaviour
{
    int32_t age = 1, gold = 2, level = 3, steps = 4;
    float speed = 1, health = 2, stamina = 3, height = 4;
    bool isHungry = true, isTired = false;
    uint8_t rank = 5;
    int16_t luck = 6;
    int64_t birthday = 7;
    double distance = 8;
    Vector3 home, goal;
    Quaternion heading;
    Color coat;
    // This array and the string below are objects of their own, so each new traveller allocates
    // three objects and not one. Count that in when measuring creation.
    Array<float>* weights = Array<float>::New(16);
    String* name = String::New("a traveller from afar");

    // steps starts at 4, so it reads 5 after the first update; steps - 4 tells how many updates
    // have run.
    void Update() { ++steps; }
};

// A field added to the struct needs an entry here too, or the registration no longer covers all
// twenty.
const auto s_Traveller = Class<Traveller, MonoBehaviour>("Game.Traveller")
                             .Field("age", &Traveller::age)
                             .Field("gold", &Traveller::gold)
                             .Field("level", &Traveller::level)
                             .Field("steps", &Traveller::steps)
                             .Field("speed", &Traveller::speed)
                             .Field("health", &Traveller::health)
                             .Field("stamina", &Traveller::stamina)
                             .Field("height", &Traveller::height)
                             .Field("isHungry", &Traveller::isHungry)
                             .Field("isTired", &Traveller::isTired)
                             .Field("rank", &Traveller::rank)
                             .Field("luck", &Traveller::luck)
                             .Field("birthday", &Traveller::birthday)
                             .Field("distance", &Traveller::distance)
                             .Field("home", &Traveller::home)
                             .Field("goal", &Traveller::goal)
                             .Field("heading", &Traveller::heading)
                             .Field("coat", &Traveller::coat)
                             .Field("weights", &Traveller::weights)
                             .Field("name", &Traveller::name);

} // namespace
