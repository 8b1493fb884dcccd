#include "Samples/Scripts/ParcelHall.h"

#include "ScriptClasses/WebRequests.h"

#include <cstdlib>

namespace Lanterns
{
using QuarnEngine::Analytics::Analytics;
using QuarnEngine::Analytics::CustomEventData;

IEnumerator* ParcelHall::Drop(int32_t count)
{
    if (m_Parcels)
        Object::Destroy(m_Parcels);
    m_Parcels = New<GameObject>("parcels");
    const Vector3 place = sample->GetTransform()->GetPosition();
    for (int32_t i = 0; i < count; ++i)
    {
        Rigidbody* parcel = Object::Instantiate(sample, m_Parcels->GetTransform());
        parcel->GetTransform()->SetPosition(place + Vector3{0.02F * float(i % 5), 0, 0.2F * float(i % 3 - 1)});
        parcel->GetGameObject()->SetActive(true);
        co_yield New<WaitForSeconds>(0.4F);
    }
    co_yield New<WaitForSeconds>(1.5F);
    Tell("%d parcels lie in the hall.", m_Parcels->GetTransform()->GetChildCount());
}

IEnumerator* ParcelHall::Stumble()
{
    co_yield nullptr;
    Throw<System::InvalidOperationException>("A parcel stands in the way.");
}

/// Asks for a book until the awaited entry is in it, and returns what the book says.
IEnumerator* ParcelHall::AskHeadOffice(std::string book, std::string awaited)
{
    const char* const office = getenv("HEAD_OFFICE");
    std::string text;
    while (text.find(awaited) == std::string::npos)
    {
        co_yield New<WaitForSeconds>(0.1F);
        QuarnWebRequest* request = QuarnWebRequest::Get((office ? office : "") + book);
        request->SetSuppressesErrors(true);
        co_yield request->Send();
        if (!request->GetError().empty())
        {
            Tell("Nobody is at the head office.");
            co_return;
        }
        text = request->GetDownloadHandler()->GetText();
    }
    Tell("The head office knows: %s.", text.c_str());
}

IEnumerator* ParcelHall::Start()
{
    const int32_t evening = PlayerPrefs::GetInt("evenings in the hall") + 1;
    PlayerPrefs::SetInt("evenings in the hall", evening);
    PlayerPrefs::Save();
    Time::SetTimeScale(4);
    if (evening <= 3)
        co_yield Work(evening);
    if (evening == 3)
    {
        Tell("The chute comes down.");
        abort();
    }
    if (evening == 4)
        co_yield AskHeadOffice("/faults", "crash");
    Application::Quit(evening);
}

IEnumerator* ParcelHall::Work(int32_t evening)
{
    constexpr int32_t kUsual = 5;
    if (evening == 1)
        co_yield Drop(kUsual);
    while (!m_HasOrders)
        co_yield nullptr;
    co_yield Drop(RemoteSettings::GetInt("boxes", kUsual));
    TakePicture("the parcels");
    co_yield New<WaitForSeconds>(0.1F);

    for (int i = 0; evening == 1 && i < 3; ++i)
        StartCoroutine(Stumble());
    auto* done = New<CustomEventData>("levelDone");
    done->AddInt32("evening", evening);
    Analytics::CustomEvent(done);
    Analytics::FlushEvents();
    co_yield AskHeadOffice("/letters", "levelDone " + std::to_string(evening));
}

static const auto s_ParcelHall =
    Class<ParcelHall, MonoBehaviour>("Lanterns.ParcelHall").Field("sample", &ParcelHall::sample);
} // namespace Lanterns
