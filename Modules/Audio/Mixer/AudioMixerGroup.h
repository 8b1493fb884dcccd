#pragma once

#include "Runtime/BaseClasses/NamedObject.h"

/// A group of a mixer, into which sources and other mixers play.
// Provisional: the class is not registered, so that references to groups lead to nothing, and all sources play into the
// audio manager's groups. Mixers bring it.
class AudioMixerGroup final : public NamedObject
{
    DECLARE_NATIVE_CLASS(AudioMixerGroup, NamedObject, 273)
};
