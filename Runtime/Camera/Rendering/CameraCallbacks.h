#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"

class Camera;

// These tell scripts that a camera renders: those on its game object by a message, all others by an event of the script
// class.

inline MessageIdentifier kOnPreCull("OnPreCull", kMessageToScripts);
inline MessageIdentifier kOnPreRender("OnPreRender", kMessageToScripts);
inline MessageIdentifier kOnPostRender("OnPostRender", kMessageToScripts);

void SendCameraCallback(Camera& camera, const MessageIdentifier& message);
