#pragma once

#include <cstdint>

/// How the load of a scene treats the scenes that are there. Scripts know the first two numbers.
enum LoadSceneMode : int32_t
{
    kLoadSceneSingle = 0, ///< takes the place of all others
    kLoadSceneAdditive = 1,
    kLoadSceneFirst = 2,   ///< the player starts with it
    kLoadSceneRestart = 4, ///< as if the player started with it
};
