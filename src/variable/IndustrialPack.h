// The settings of I/O variables.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace zd::variable {

class FeaturePackBase;
class Variable;

enum class IndustrialMode : int32_t { kMemory, kPoint, kAlias };
constexpr const char kIndustrialPack[] = "Industrial";

IndustrialMode GetIndustrialMode(const Variable& variable);  // a variable without a setting is a memory variable

// An item of a project, and the variable that it holds. A null item stands for none.
struct VariableItem {
    const void* item = nullptr;
    std::shared_ptr<const Variable> variable;
};
using FindVariableItem = std::function<VariableItem(const std::string& projectPath)>;
// Follows an alias, and aliases that it names, to the variable that they stand for, or to the last item that exists.
VariableItem GetRootVariable(const VariableItem& start, const FindVariableItem& find);

FeaturePackBase* NewIndustrialFeaturePack();

}  // namespace zd::variable
