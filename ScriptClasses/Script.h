#pragma once

#include "ScriptClasses/QuarnEngine.h"

/// Everything that a game's scripts need. A script is a C++ class and a declaration that shows it to the player:
///
///     #include "ScriptClasses/Script.h"
///
///     using namespace QuarnEngine;
///
///     /// Opens when the hero comes near, and closes after a while.
///     struct Door : MonoBehaviour
///     {
///         Transform* hero = nullptr; // set in the scene
///         float openSeconds = 3;
///
///         void Update()
///         {
///             if (!m_IsOpen && (hero->GetPosition() - GetTransform()->GetPosition()).Length() < 2)
///                 StartCoroutine(OpenForAWhile());
///         }
///
///     private:
///         IEnumerator* OpenForAWhile()
///         {
///             m_IsOpen = true;
///             Debug::Log("The door opens.");
///             co_yield New<WaitForSeconds>(openSeconds);
///             m_IsOpen = false;
///         }
///
///         bool m_IsOpen = false;
///     };
///
///     static const auto s_Door = Class<Door, MonoBehaviour>("Game.Door")
///                                    .Field("hero", &Door::hero)
///                                    .Field("openSeconds", &Door::openSeconds);
///
/// - Public methods that the player calls by itself, as Update, need no declaration: Messages.h has them. Others do
///   when Invoke or SendMessage calls them: `.Method("Knock", &Door::Knock)`.
/// - Objects are held by plain pointers and never deleted. They are found in members, locals and static variables, but
///   not behind a std::vector, a std::function or any other memory of their own: take List and Array there. A struct of
///   the game's own in them needs a declaration, too: `Class<Part>("Game.Part")`.
/// - A text that the scene sets is a `String*`, and `Utf8()` has it as a std::string.
/// - Objects exist from the game's start on: a static variable may hold one, but not be initialised with it.
/// - A constructor must not call the player; Awake may. A destructor runs when the collector finds the object.
/// - Methods may throw (`Throw<InvalidOperationException>("...")`); what no script catches is logged, and the game
///   goes on.
/// - A thread that a script starts begins with an AttachedThread.
///
/// engine_scripts() in cmake/Scripts.cmake builds scripts into the library that the player opens.
