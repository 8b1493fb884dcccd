#pragma once

#include "Runtime/GameCode/Component.h"

#include <functional>

class ToldStory;

/// Hears what scripts hear while cameras render: on the game object of a camera, or of what it sees. It answers as
/// MessageAnswer has it.
class RenderingListener : public Component
{
    DECLARE_NATIVE_CLASS(RenderingListener, Component, 5521)

public:
    using Component::Component;
    uint32_t GetImplementedMessageMask() override;
    static void InitializeClass();
};

/// A step of a story: the scene is looked at, and scripts change it in the middle of that, up to three times.
void LookWhileScriptsAct(ToldStory& story, const std::function<void()>& look, const std::function<void()>& change);
