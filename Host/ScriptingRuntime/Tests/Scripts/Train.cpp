/*
 * Registers small behaviours whose class attributes form a chain for the test to pull on: a Train
 * requires a Locomotive, which in turn requires an Engine and a Transform, while Engine allows no
 * second one on the same game object.
 */
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{

// Scripts that ask for others when they are added.
struct Engine : MonoBehaviour
{
};
struct SteamEngine : Engine
{
};
struct Locomotive : MonoBehaviour
{
};
struct Train : MonoBehaviour
{
    Locomotive* locomotive = nullptr;
    Transform* track = nullptr;
    List<Transform*>* cars = nullptr;
};
struct Signal : MonoBehaviour
{
};

const auto s_Engine = Class<Engine, MonoBehaviour>("Game.Engine").With<DisallowMultipleComponent>();
const auto s_SteamEngine = Class<SteamEngine, Engine>("Game.SteamEngine");
const auto s_Locomotive =
    Class<Locomotive, MonoBehaviour>("Game.Locomotive").With<RequireComponent>(&TypeOf<Engine>, &TypeOf<Transform>);
const auto s_Train = Class<Train, MonoBehaviour>("Game.Train")
                         .With<RequireComponent>(&TypeOf<Locomotive>)
                         .Field("locomotive", &Train::locomotive)
                         .Field("track", &Train::track)
                         .Field("cars", &Train::cars)
                         .Method("AddCar",
                                 [](Train* self, Transform* car)
                                 {
                                     // cars starts out null, so the first car brings the list with
                                     // it. GetCar has no such step and needs an earlier AddCar, or
                                     // a list set through the field.
                                     if (!self->cars)
                                         self->cars = New<List<Transform*>>();
                                     self->cars->Add(car);
                                 })
                         .Method("GetCar", [](Train* self, int index) { return (*self->cars)[index]; });
// The C++ struct is concrete; only this mark makes the class abstract to scripts.
const auto s_Signal = Class<Signal, MonoBehaviour>("Game.Signal").Abstract();

} // namespace
