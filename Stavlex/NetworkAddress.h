#pragma once

#include "Stavlex/ErrorState.h"

enum Stavlex_NetworkFamily : uint32_t
{
    kStavlex_NetworkFamily_None = 0,
    kStavlex_NetworkFamily_IPv4 = 1,
    kStavlex_NetworkFamily_IPv6 = 2,
};

/// All zeros stand for no address.
struct Stavlex_NetworkAddress
{
    uint8_t address[16]; ///< IPv4 takes the first four bytes
    uint8_t port[2];     ///< the high byte first
    uint8_t family;
    uint8_t reserved;
    uint32_t scopeId; ///< of IPv6, in the machine's order
};
static_assert(sizeof(Stavlex_NetworkAddress) == 24); // scripts have the same record

/// Only full notations count: four decimal parts without leading zeros, or groups of IPv6. Names are not looked up.
void Stavlex_NetworkAddress_Encode(Stavlex_NetworkAddress* address, uint32_t family, const char* ipText, uint16_t port,
                                   Stavlex_ErrorState* error);

/// Each output may be null. Port and family are given even when the text is not.
void Stavlex_NetworkAddress_Decode(const Stavlex_NetworkAddress* address, uint32_t* family, char* ipText,
                                   uint32_t ipTextSize, uint16_t* port, Stavlex_ErrorState* error);
