#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
/// The test holds "space" and the right mouse button, and types "ö" with the mouse at (30, 40). The controller of the
/// left hand has been switched off.
void ReadsInput()
{
    Expect(Input::GetKey("space") && Input::GetKeyDown("space") && !Input::GetKeyUp("space"));
    Expect(Input::GetButton("Jump") && Input::GetButtonDown("Jump") && !Input::GetButton("no such button"));
    Expect(Input::GetAxisRaw("Horizontal") == 0 && Input::GetAxis("no such axis") == 0);
    Expect(Input::GetMouseButton(1) && !Input::GetMouseButton(0) && Input::GetAnyKeyDown());
    Expect(Input::GetMousePosition().x == 30 && Input::GetMousePosition().y == 40 && Input::GetMousePosition().z == 0);
    Expect(Input::GetInputString() == "ö");

    static InternalCall<Array<String*>*()> s_GetJoysticks("QuarnEngine.Input::GetJoystickNames");
    Array<String*>* joysticks = s_GetJoysticks();
    Expect(joysticks->Length() == 2 && (*joysticks)[0]->Length() == 0 && (*joysticks)[1]->Utf8() == "right hand");

    static InternalCall<bool(int32_t)> s_GetKey("QuarnEngine.Input::GetKeyInt");
    Expect(s_GetKey(32) && !s_GetKey(0) && !s_GetKey(669));
    ExpectThrows<System::ArgumentException>([] { s_GetKey(670); });
    ExpectThrows<System::ArgumentException>([] { Input::GetMouseButton(-1); });
    ExpectThrows<System::ArgumentException>([] { Input::GetKey("Space"); });

    static InternalCall<void(int32_t, void*)> s_GetTouch("QuarnEngine.Input::GetTouch_Injected");
    uint32_t touch[17];
    ExpectThrows<System::ArgumentException>([&] { s_GetTouch(0, touch); });
}

/// The project reads input through the package instead.
void RefusesInput()
{
    static InternalCall<bool()> s_IsDisabled("QuarnEngine.Input::CheckDisabled");
    Expect(s_IsDisabled());
    ExpectThrows<System::InvalidOperationException>([] { Input::GetKey("space"); });
    ExpectThrows<System::InvalidOperationException>([] { Input::GetMousePosition(); });
}

const auto s_Checks =
    Class<void>("Game.InputCalls").StaticMethod("ReadsInput", &ReadsInput).StaticMethod("RefusesInput", &RefusesInput);
} // namespace
