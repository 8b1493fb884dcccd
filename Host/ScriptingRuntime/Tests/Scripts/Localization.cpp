#include "ScriptClasses/Localization.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

using namespace QuarnEngine;

namespace
{
void Check()
{
    auto* german = New<LocalizationAsset>();
    Expect(german->GetLocaleIsoCode()->Utf8().empty() && german->GetIsEditorAsset());
    german->SetLocaleIsoCode(System::String::New("de"));
    german->SetIsEditorAsset(false);
    Expect(german->GetLocaleIsoCode()->Utf8() == "de" && !german->GetIsEditorAsset());

    System::String* play = System::String::New("Play");
    Expect(german->GetLocalizedString(play)->Utf8() == "Play");
    german->SetLocalizedString(play, System::String::New("Los"));
    german->SetLocalizedString(play, System::String::New("Spielen"));
    Expect(german->GetLocalizedString(play)->Utf8() == "Spielen");
    german->SetLocalizedString(play, nullptr);
    Expect(german->GetLocalizedString(play)->Utf8().empty());
}
const auto s_Calls = Class<void, System::Object>("Game.Localization").StaticMethod("Check", &Check);
} // namespace
