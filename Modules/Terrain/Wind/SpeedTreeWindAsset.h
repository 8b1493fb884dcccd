#pragma once

#include "Modules/Terrain/Wind/SpeedTreeWind.h"
#include "Runtime/BaseClasses/NamedObject.h"

/// The movement of a kind of tree in the wind. Its trees share the simulation. Main thread only.
class SpeedTreeWindAsset final : public NamedObject
{
    DECLARE_NATIVE_CLASS(SpeedTreeWindAsset, NamedObject, 228)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void MainThreadCleanup() override;

    SpeedTreeWind m_Wind;

protected:
    ~SpeedTreeWindAsset() override = default;
};
