#include "ScriptClasses/Script.h"
#include "ScriptClasses/TextRendering.h"

using namespace QuarnEngine;

// Hears that a font's letters lie elsewhere. The test registers the internal call.
static const auto s_Typesetter =
    Class<void>("Game.Typesetter")
        .StaticMethod("Listen",
                      []
                      {
                          Font::textureRebuilt = [](Font*)
                          {
                              static InternalCall<void()> s_Answer("Game.Typesetter::Answer");
                              s_Answer();
                          };
                      });
