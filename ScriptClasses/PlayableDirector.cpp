/*
 * Ties the player's play, pause and stop messages to the callbacks that a director holds.
 */
#include "ScriptClasses/PlayableDirector.h"

#include "ScriptClasses/Events.h"

namespace QuarnEngine
{
// The member is a template argument, so each event gets a plain function of its own, with nothing
// captured.
template <std::function<void()> PlayableDirector::*kEvent>
static void Raise(PlayableDirector* director)
{
    Tell(director->*kEvent);
}

static const auto s_PlayableDirector =
    Class<PlayableDirector, Behaviour>("QuarnEngine.Playables.PlayableDirector", "QuarnEngine.DirectorModule.dll")
        .Method("SendOnPlayableDirectorPlay", &Raise<&PlayableDirector::played>)
        .Method("SendOnPlayableDirectorPause", &Raise<&PlayableDirector::paused>)
        .Method("SendOnPlayableDirectorStop", &Raise<&PlayableDirector::stopped>)
        .ConstructedAtBirth();
} // namespace QuarnEngine
