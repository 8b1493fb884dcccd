#pragma once

#include "GameData/AssetBundle.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

/// Starts what asset bundles need besides: their module, jobs, and an empty scene.
struct AssetBundleSystem : ScriptingSystem
{
    AssetBundleSystem();
    ~AssetBundleSystem();

    /// "lamps" with a lamp that refers to its rules in "street", and "harbour" with a scene.
    static GameData::Archive MakeLamps(int brightness = 7);
    static GameData::Archive MakeStreet();
    static GameData::Archive MakeHarbour();

    CapturedLog log;
};
