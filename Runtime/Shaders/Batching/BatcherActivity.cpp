/*
 * Keeps one flag, true while the device has batched draws and the settings ask for them, until the
 * next update.
 */
#include "Runtime/Shaders/Batching/BatcherActivity.h"

#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

static bool s_IsActive;

bool IsSRPBatcherActive()
{
    return s_IsActive;
}

void UpdateSRPBatcherActivity()
{
    s_IsActive = GetGraphicsCaps().m_HasBatchedDraws && GraphicsSettings::GetUseSRPBatching();
}
