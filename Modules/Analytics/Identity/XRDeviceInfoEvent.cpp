/*
 * Takes a picture of the head-mounted display when the event is made and later writes only what is
 * known. The constructor asks the two display interfaces and leaves the defaults of the header
 * where one is absent. WriteFields compares each field with that same default and skips it if
 * equal, so the two sets of values must stay in step.
 */
#include "Modules/Analytics/Identity/XRDeviceInfoEvent.h"

#include "Modules/Analytics/Identity/DeviceInfo.h"
#include "Runtime/Modules/VRDeviceInterface.h"

XRDeviceInfoEvent::XRDeviceInfoEvent()
    : EventRecord("xrDeviceInfo", kEventSavesContainer)
    , deviceName(GetActiveVRDeviceName())
    , deviceModel(GetActiveVRDeviceModel())
{
    // The refresh rate has an interface of its own, so it is read even if there is no device
    // below.
    if (XRDeviceInfoInterface* const display = GetXRDeviceInfoInterface())
        refreshRate = display->GetRefreshRate();
    VRDeviceInterface* const device = GetVRDeviceInterface();
    if (!device)
        return;
    fieldOfView = device->GetFieldOfView();
    playAreaDimension = device->GetPlayAreaDimension();
    trackedAreaDimension = device->GetTrackedAreaDimension();
    renderScale = device->GetEyeTextureResolutionScale();
    mirrorMode = device->GetGameViewRenderMode();
    // An inactive device isn't asked for these two, which keep 0 and -1 and are left out.
    if (device->IsDeviceActive())
    {
        userDeviceIPD = device->GetUserDeviceIPD();
        stereoRenderingMode = device->GetStereoRenderingMode();
    }
    device->GetPlayAreaGeometry(playAreaGeometry);
    device->GetTrackedAreaGeometry(trackedAreaGeometry);
}

void XRDeviceInfoEvent::WriteFields(JSONWrite& writer) const
{
    // Takes strings, numbers and vectors alike, and needs only their == operator.
    const auto writeUnless = [&writer](const auto& none, const auto& value, const char* name)
    {
        if (!(value == none))
            writer.Transfer(value, name);
    };
    const auto writeList = [&writer](const dynamic_array<Vector3f>& points, const char* name)
    {
        if (!points.empty())
            writer.Transfer(points, name);
    };
    EventRecord::WriteFields(writer);
    writeUnless("", deviceName, "xr_device_name");
    writeUnless("", deviceModel, "xr_device_model");
    writeUnless(0, refreshRate, "vr_refresh_rate");
    writeUnless(Vector3f::kZero, playAreaDimension, "vr_play_area_dimension");
    writeUnless(Vector3f::kZero, trackedAreaDimension, "vr_tracked_area_dimension");
    writeList(playAreaGeometry, "vr_play_area_geometry");
    writeList(trackedAreaGeometry, "vr_tracked_area_geometry");
    writeUnless(0, renderScale, "vr_render_scale");
    writeUnless(0, fieldOfView, "vr_field_of_view");
    writeUnless(0, userDeviceIPD, "vr_user_device_ipd");
    // Here 0 is a valid mode, so -1 stands for unknown: 0 is written, -1 is not.
    writeUnless(-1, mirrorMode, "vr_device_mirror_mode");
    writeUnless(-1, stereoRenderingMode, "stereo_rendering_mode");
}
