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

IndustrialMode GetIndustrialMode(const Variable& variable);  // memory when nothing is set

// An item of a project, and the variable that it holds. Null items are none.
struct VariableItem {
    const void* item = nullptr;
    std::shared_ptr<const Variable> variable;
};
using FindVariableItem = std::function<VariableItem(const std::string& projectPath)>;
// The variable that an alias, or an alias of an alias, stands for; the last that is there.
VariableItem GetRootVariable(const VariableItem& start, const FindVariableItem& find);

FeaturePackBase* NewIndustrialFeaturePack();

}  // namespace zd::variable
