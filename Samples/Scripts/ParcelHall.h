#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/Physics.h"
#include "ScriptClasses/Services.h"

namespace Lanterns
{
/// Parcels fall from a chute, for three evenings: then it breaks. The head office says how many, and is told how it
/// went. The environment variable HEAD_OFFICE says where it is.
struct ParcelHall : MonoBehaviour
{
    Rigidbody* sample = nullptr; ///< an inactive parcel, over the chute

    /// Orders of earlier evenings are there soon.
    void Awake()
    {
        RemoteSettings::Updated = [this] { m_HasOrders = true; };
    }
    IEnumerator* Start();

private:
    IEnumerator* Work(int32_t evening);
    IEnumerator* Drop(int32_t count);
    IEnumerator* Stumble();
    IEnumerator* AskHeadOffice(std::string book, std::string awaited);

    bool m_HasOrders = false;
    GameObject* m_Parcels = nullptr;
};
} // namespace Lanterns
