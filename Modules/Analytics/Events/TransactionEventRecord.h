#pragma once

#include "Modules/Analytics/Events/EventRecord.h"

/// A purchase, as the game reports it. Nobody here looks into the receipt.
class TransactionEventRecord final : public EventRecord
{
public:
    TransactionEventRecord() : EventRecord("transaction", kEventClosesContainer) {}

    void WriteFields(JSONWrite& writer) const override;

    core::string productID;
    double amount = 0;
    core::string currency;
    uint64_t transactionID = 0;
    bool isFromPurchaseService = false;
    core::string receiptData;
    core::string receiptSignature;
};
