#include "Samples/Scripts/Cinema.h"

namespace Lanterns
{
IEnumerator* Cinema::ShowTheFilm()
{
    projector->prepareCompleted = [this]
    { Tell("A film of %d pictures is shown on a wall.", int(projector->GetFrameCount())); };
    projector->errorReceived = [](System::String* message) { Tell("%s", message->Utf8().c_str()); };
    projector->loopPointReached = [] { Tell("The film is over."); };
    projector->Prepare();
    while (!projector->IsPrepared())
        co_yield nullptr;
    projector->Play();
    projector->Pause();
    projector->SetFrame(17);
    while (projector->GetFrame() != 17)
        co_yield nullptr;
    for (int frame = 0; frame < 3; ++frame) // wait until the place is drawn
        co_yield nullptr;
    TakePicture("the film");
    co_yield New<WaitForSeconds>(0.1F);
    projector->Play();
    while (projector->IsPlaying())
        co_yield nullptr;
}

static const auto s_Cinema = Class<Cinema, MonoBehaviour>("Lanterns.Cinema").Field("projector", &Cinema::projector);
} // namespace Lanterns
