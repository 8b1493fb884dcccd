#include "Samples/Scripts/Lantern.h"

namespace Lanterns
{
void Lantern::Remember(const char* event)
{
    if (isOld)
        Tell("The old lantern %s.", event);
}

void Lantern::FixedUpdate()
{
    if (++m_Steps == 1)
        Remember("sways");
}

void Lantern::Update()
{
    if (++m_Updates == 1)
        Remember("flickers");
}

void Lantern::LateUpdate()
{
    if (++m_LateUpdates == 1)
        Remember("casts its light");
}

void Lantern::OnLit(std::string who)
{
    m_IsLit = true;
    Tell("%s lights %s, with oil for %g hours.", who.c_str(), GetName().c_str(), oil);
}

static const auto s_Lantern = Class<Lantern, MonoBehaviour>("Lanterns.Lantern")
                                  .Field("oil", &Lantern::oil)
                                  .Field("isOld", &Lantern::isOld)
                                  .Method("OnLit", &Lantern::OnLit);
} // namespace Lanterns
