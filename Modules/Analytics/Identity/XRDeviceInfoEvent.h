#pragma once

#include "Modules/Analytics/Events/EventRecord.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector3f.h"

/// The event "xrDeviceInfo": the head-mounted display, and the room that there is. What the display doesn't tell is
/// left out. Main thread.
class XRDeviceInfoEvent final : public EventRecord
{
public:
    XRDeviceInfoEvent();

    void WriteFields(JSONWrite& writer) const override;

    core::string deviceName;
    core::string deviceModel;
    float refreshRate = 0;
    float fieldOfView = 0;
    Vector3f playAreaDimension = Vector3f::kZero;
    Vector3f trackedAreaDimension = Vector3f::kZero;
    dynamic_array<Vector3f> playAreaGeometry;
    dynamic_array<Vector3f> trackedAreaGeometry;
    float renderScale = 0;
    float userDeviceIPD = 0;
    int32_t mirrorMode = -1;
    int32_t stereoRenderingMode = -1;
};
