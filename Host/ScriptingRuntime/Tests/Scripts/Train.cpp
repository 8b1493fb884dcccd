#include "Host/ScriptingRuntime/Script.h"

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
};
struct Signal : MonoBehaviour
{
};

const auto s_Engine = Class<Engine, MonoBehaviour>("Game.Engine").With<DisallowMultipleComponent>();
const auto s_SteamEngine = Class<SteamEngine, Engine>("Game.SteamEngine");
const auto s_Locomotive =
    Class<Locomotive, MonoBehaviour>("Game.Locomotive").With<RequireComponent>(&TypeOf<Engine>, &TypeOf<Transform>);
const auto s_Train = Class<Train, MonoBehaviour>("Game.Train").With<RequireComponent>(&TypeOf<Locomotive>);
const auto s_Signal = Class<Signal, MonoBehaviour>("Game.Signal").Abstract();

} // namespace
