/*
 * Registers a test component with the class system and routes three camera messages to its private
 * handlers: before culling, before rendering and after rendering.
 */
#include "Runtime/Camera/Rendering/Tests/Onlooker.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Camera/Rendering/CameraCallbacks.h"

REGISTER_NATIVE_CLASS(Onlooker, "Test", {.initialize = &Onlooker::InitializeClass})

void Onlooker::InitializeClass()
{
    MessageHandler& handler = GetMessageHandler();
    handler.Register<Onlooker, &Onlooker::OnPreCull>(kOnPreCull);
    handler.Register<Onlooker, &Onlooker::OnPreRender>(kOnPreRender);
    handler.Register<Onlooker, &Onlooker::OnPostRender>(kOnPostRender);
}
